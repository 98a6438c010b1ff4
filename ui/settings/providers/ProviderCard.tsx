/*
 * Renders one provider of the settings list: its state badges, the line on how it is reached, and
 * a chip for each of its models. Editing and deleting are handed to the parent through callbacks,
 * while a chip runs the test of its model itself. The question before a billed test goes from the
 * chip through confirmTest to confirm.ask under the provider's id, and confirm.barAt with the same
 * id gives it its place below the models.
 */
import type { AgentProviderView, ProviderModel } from '../../../common/records/provider';
import { useApp } from '../../state/app-store';
import { modelKey } from '../../state/model-routes';
import { invoke } from '../../state/request';
import { assistantDisplayText } from '../../state/wording';
import { Badge } from '../../widgets/Badge';
import { Button } from '../../widgets/Button';
import type { InlineConfirmOptions } from '../../widgets/confirm';
import type { useInlineConfirmAt } from '../../widgets/InlineConfirm';
import { useStep } from '../use-step';
import { connectionText, isUsable, nameOf, seconds } from './labels';
import styles from './ProviderCard.module.css';

interface ProviderCardProps {
  provider: AgentProviderView;
  /**
   * Must be built by modelKey, because it is compared as a string with the key of each model to
   * find the chip that gets the star.
   */
  defaultKey: string;
  confirm: ReturnType<typeof useInlineConfirmAt>;
  isDeleting: boolean;
  onEdit: () => void;
  onDelete: () => void;
}

export function ProviderCard({
  provider,
  defaultKey,
  confirm,
  isDeleting,
  onEdit,
  onDelete,
}: ProviderCardProps) {
  const { id, name, managed, imageOnly, enabled, hasKey, models } = provider;
  return (
    <li className={styles.provider}>
      <div className={styles.head}>
        <h4>{assistantDisplayText(name)}</h4>
        {managed && <Badge tone="accent">系统维护</Badge>}
        {imageOnly && <Badge>图片生成</Badge>}
        {!enabled && <Badge>已停用</Badge>}
        {!hasKey && <Badge tone="warn">缺少 API Key</Badge>}
        {!managed && (
          <span className={styles.actions}>
            <Button size="sm" variant="ghost" onClick={onEdit}>
              编辑
            </Button>
            <Button size="sm" variant="ghost" busy={isDeleting} disabled={confirm.pending} onClick={onDelete}>
              {isDeleting ? '删除中…' : '删除'}
            </Button>
          </span>
        )}
      </div>
      <p className={styles.meta}>{connectionText(provider)}</p>
      <ul className={styles.models}>
        {models.map((model) => (
          <ModelChip
            key={model.id}
            provider={provider}
            model={model}
            isDefault={modelKey({ providerId: id, modelId: model.id }) === defaultKey}
            confirmTest={(question) => confirm.ask(id, question)}
          />
        ))}
      </ul>
      {confirm.barAt(id)}
    </li>
  );
}

interface ModelChipProps {
  provider: AgentProviderView;
  model: ProviderModel;
  isDefault: boolean;
  /**
   * Resolves to whether the user agreed. The card binds it to the provider's id, so the chips of
   * one card share one place for the question.
   */
  confirmTest: (question: InlineConfirmOptions) => Promise<boolean>;
}

function ModelChip({ provider, model, isDefault, confirmTest }: ModelChipProps) {
  // The step belongs to this chip, so a running test disables its own button and leaves those of
  // other models usable.
  const { running, run } = useStep();
  const name = assistantDisplayText(nameOf(model));

  const test = async () => {
    const sure = await confirmTest({
      title: `测试「${name}」`,
      message: `本次测试需要执行计费：将真实调用一次助手并产生计费，${
        provider.managed ? '费用计入「今日云端助手额度」' : '费用由你自己的供应商账户承担'
      }。`,
      okText: '测试（计费）',
    });
    // A declined question ends here, before anything that costs money is sent.
    if (!sure) return;
    await run('test', async () => {
      const { showToast } = useApp.getState();
      // Only the two ids are sent and no connection data, so the test names a stored provider and
      // model.
      const ref = { providerId: provider.id, modelId: model.id };
      // A failed test that arrives as an answer with ok false is reported here; a rejected invoke
      // leaves this callback for run to deal with.
      const { ok, response, error, ms } = await invoke('local-agent:test', { model: ref });
      if (ok) showToast('ok', `「${name}」连接正常（${seconds(ms)} 秒）：${response || 'OK'}`);
      else showToast('err', `「${name}」测试失败：${assistantDisplayText(error || '未知错误')}`);
    });
  };

  return (
    <li className={styles.model}>
      {name}
      {isDefault && <span title="默认助手"> ⭐</span>}
      {isUsable(provider) && (
        <button
          type="button"
          className={styles.test}
          aria-label={`测试 ${name}`}
          disabled={running !== null}
          onClick={test}
        >
          {running ? '测试中…' : '测试'}
        </button>
      )}
    </li>
  );
}
