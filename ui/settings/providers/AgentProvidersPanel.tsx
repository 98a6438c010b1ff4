/*
 * Lists the assistants of this computer and lets the user sync, add, edit and delete them, with
 * the runtime card above and the gateway card below. What is shown comes from one setup hook, and
 * its `load` is called after each successful change, so the list is read anew and not patched by
 * hand. Deletions and the changes of the runtime card go through `act`; the sync has a step of its
 * own.
 */
import { useState } from 'react';
import type { AgentProviderView } from '../../../common/records/provider';
import { toast } from '../../state/app-store';
import { modelKey } from '../../state/model-routes';
import { invoke } from '../../state/request';
import { assistantDisplayText } from '../../state/wording';
import { Button } from '../../widgets/Button';
import { Card } from '../../widgets/Card';
import { EmptyState } from '../../widgets/EmptyState';
import { useInlineConfirmAt } from '../../widgets/InlineConfirm';
import { IconPlus, IconRefresh } from '../../widgets/icons';
import { useStep } from '../use-step';
import styles from './AgentProvidersPanel.module.css';
import { GatewayCard } from './GatewayCard';
import { ProviderCard } from './ProviderCard';
import { ProviderEditor, type ProviderInitial } from './ProviderEditor';
import { RuntimeCard } from './RuntimeCard';
import { useAgentSetup } from './use-agent-setup';

/**
 * What the editor starts from for a new assistant: unlike one from the list it has no id, and it
 * begins with a single model whose id is still to be typed.
 */
const NEW_PROVIDER: ProviderInitial = {
  apiType: 'openai-chat-completions',
  models: [{ id: '' }],
  enabled: true,
};

/** The assistants of this computer, and what they may do. */
export function AgentProvidersPanel() {
  const { view, runtime, load } = useAgentSetup();
  // Two steps, so that a running sync marks only its own button as busy, while a running action is
  // what the runtime card sees as `acting`.
  const action = useStep();
  const refresh = useStep();
  // Shared by the runtime card and all provider cards; the id given to `ask` tells which provider
  // a question is about.
  const confirm = useInlineConfirmAt();
  // Doubles as the open state of the editor: null is closed, NEW_PROVIDER adds, a provider from
  // the list edits that one.
  const [edited, setEdited] = useState<ProviderInitial | null>(null);

  /** Sends one change and shows what became of it. */
  const act = (name: string, change: () => Promise<unknown>) =>
    action.run(name, async () => {
      await change();
      // Only reached if the change didn't throw. It is awaited within the step, so the step covers
      // the new read as well.
      await load();
    });
  const syncCatalogue = () =>
    refresh.run('sync', async () => {
      const { models, keyIssued } = await invoke('local-agent:cloud-sync');
      const issued = keyIssued ? '，并为本设备签发了网关密钥' : '';
      toast('ok', `已获取最新云端小助手 ${models} 个${issued}`);
      await load();
    });
  // Asks first, as the API key goes too; any answer but yes ends here with nothing sent.
  const remove = async ({ id, name }: AgentProviderView) => {
    const sure = await confirm.ask(id, {
      message: `删除「${assistantDisplayText(name)}」？它的 API Key 也会从本机钥匙串中删除。`,
      okText: '删除',
      danger: true,
    });
    // The provider's id serves as the name of the step, and that is how the list finds the one
    // card to show as deleting.
    if (sure) await act(id, () => invoke('local-agent:provider-delete', { providerId: id }));
  };

  // Worked out once for the whole list and handed to each card. It is empty while the view is
  // loading or no default model is set.
  const defaultKey = view?.defaultModel ? modelKey(view.defaultModel) : '';
  return (
    <>
      <RuntimeCard
        view={view}
        runtime={runtime}
        confirm={confirm}
        acting={action.running !== null}
        act={act}
      />
      <Card
        title="云端助手主角列表"
        hint="查看可用助手，或连接自己的助手"
        actions={
          <div className={styles.actions}>
            <Button
              size="sm"
              icon={<IconRefresh size={14} />}
              busy={refresh.running !== null}
              onClick={syncCatalogue}
            >
              {refresh.running ? '获取中…' : '获取最新云端小助手'}
            </Button>
            <Button size="sm" icon={<IconPlus size={14} />} onClick={() => setEdited(NEW_PROVIDER)}>
              连接自有助手
            </Button>
          </div>
        }
      >
        {view?.providers.length === 0 && (
          <EmptyState title="列表还是空的。登录后会自动接入「栖墨云端」；也可以连接自有助手（如 DeepSeek、智谱、OpenAI、Anthropic 或任何兼容接口）。" />
        )}
        <ul className={styles.providers}>
          {view?.providers.map((provider) => (
            <ProviderCard
              key={provider.id}
              provider={provider}
              defaultKey={defaultKey}
              confirm={confirm}
              isDeleting={action.running === provider.id}
              onEdit={() => setEdited(provider)}
              onDelete={() => remove(provider)}
            />
          ))}
        </ul>
      </Card>
      <GatewayCard />
      {edited && (
        <ProviderEditor
          initial={edited}
          imageService={edited.imageOnly}
          onClose={() => setEdited(null)}
          onSaved={() => {
            // The editor closes at once, without waiting for the list, which follows when the load
            // is done.
            setEdited(null);
            void load();
          }}
        />
      )}
    </>
  );
}
