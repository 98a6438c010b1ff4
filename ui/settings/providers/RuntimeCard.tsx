/*
 * Shows the versions of the client and of the local runtime, and lets the user change the default
 * assistant and whether remote tasks may run commands. The data comes from the parent as view and
 * runtime, both null until they are read; only the client version is loaded here. Changes go out
 * through act and are not copied into local state, so the controls show a new value when the
 * parent passes a new view. The picker drawer's open state is the only state kept for the default
 * assistant.
 */
import { useState } from 'react';
import { modelRefOf } from '../../../common/model-ref';
import type { AgentProvidersView, RuntimeStatus } from '../../../common/records/provider';
import { ModelPickerBody } from '../../assistant/ModelPickerCards';
import { modelKey } from '../../state/model-routes';
import { BACKGROUND, invoke } from '../../state/request';
import { assistantDisplayText } from '../../state/wording';
import { Badge } from '../../widgets/Badge';
import { Button } from '../../widgets/Button';
import { Card } from '../../widgets/Card';
import { Drawer } from '../../widgets/Drawer';
import type { useInlineConfirmAt } from '../../widgets/InlineConfirm';
import { IconCheck, IconChevronRight } from '../../widgets/icons';
import { Switch } from '../../widgets/Switch';
import { SettingRow } from '../SettingRow';
import { useLoad } from '../use-load';
import { isUsable, nameOf } from './labels';

interface RuntimeCardProps {
  view: AgentProvidersView | null;
  runtime: RuntimeStatus | null;
  confirm: ReturnType<typeof useInlineConfirmAt>;
  acting: boolean;
  /**
   * Takes a name for the change and a function that starts it, so the parent decides when the
   * request is made.
   */
  act: (name: string, change: () => Promise<unknown>) => Promise<void>;
}

/**
 * Serves as the place of the question and as the name of the change. confirm.ask and confirm.barAt
 * have to use the same value, or the question would not appear under its switch.
 */
const REMOTE = 'remote-commands';

/** What runs here, which assistant it takes, and what others may have it do. */
export function RuntimeCard({ view, runtime, confirm, acting, act }: RuntimeCardProps) {
  const { data: versions } = useLoad(() => invoke('app:versions', undefined, BACKGROUND));

  // Only switching on asks first. With allow false the left side of the "or" is already true, so
  // the permission is withdrawn without a question.
  const allowRemoteCommands = async (allow: boolean) => {
    const sure =
      !allow ||
      (await confirm.ask(REMOTE, {
        title: '允许手机 / 其他设备派来的批注任务在本机执行命令行？',
        message:
          '云端助手 将能在无人值守时运行任意命令（安装依赖、执行脚本等）。只在你信任所有能登录本账户的设备时打开。',
        okText: '允许执行命令行',
        danger: true,
      }));
    // The switch is bound to the view, so after a declined question it still shows the old setting
    // and needs no reset.
    if (sure) await act(REMOTE, () => invoke('local-agent:remote-commands', { allow }));
  };

  return (
    <Card
      title="助手运行设置"
      hint="云端助手内嵌在托管电脑的空间文件夹里读写文件；手机派来的批注任务也用这里配置的助手执行"
    >
      <SettingRow title="客户端版本号" hint={versions ? `栖墨 v${versions.app}` : '正在读取版本信息…'} />
      <SettingRow title="本地 harness 助手版本号" hint={runtimeText(runtime)}>
        {runtime &&
          (runtime.available ? (
            <Badge tone="ok" icon={<IconCheck size={12} />}>
              可用
            </Badge>
          ) : (
            <Badge tone="danger">不可用</Badge>
          ))}
      </SettingRow>
      <SettingRow title="默认助手" hint="本机对话与电脑端批注任务未指定助手时使用 · 点右侧卡片选择">
        <DefaultAssistant view={view} acting={acting} act={act} />
      </SettingRow>
      <SettingRow below={confirm.barAt(REMOTE)}>
        <Switch
          label="远程任务允许执行命令行"
          hint="默认关闭：手机或其他设备派来的批注，云端助手 只能读写空间文件，不能运行命令。本机对话不受此限制"
          checked={view?.allowRemoteCommands ?? false}
          disabled={!view || acting || confirm.pending}
          onChange={allowRemoteCommands}
        />
      </SettingRow>
    </Card>
  );
}

/**
 * The missing runtime is handled before the version is read. A commit is cut to seven characters:
 * version "1.2" with commit "0123456789" reads "1.2（0123456） · Apache-2.0", and without a commit
 * the brackets are left out.
 */
function runtimeText(runtime: RuntimeStatus | null): string {
  if (!runtime) return '读取中…';
  if (!runtime.available) return '运行时缺失：请重新安装客户端';
  const commit = runtime.commit ? `（${runtime.commit.slice(0, 7)}）` : '';
  return `${runtime.version}${commit} · Apache-2.0`;
}

/**
 * Looks the stored reference up among all providers but offers only the usable ones. A default
 * whose provider was disabled or lost its key is thus still named, with a warning badge, though it
 * cannot be picked again.
 */
function DefaultAssistant({ view, acting, act }: Pick<RuntimeCardProps, 'view' | 'acting' | 'act'>) {
  const [picking, setPicking] = useState(false);
  const providers = view?.providers ?? [];
  const usable = providers.filter(isUsable);
  const ref = view?.defaultModel ?? null;
  const provider = ref && providers.find(({ id }) => id === ref.providerId);
  const model = ref && provider?.models.find(({ id }) => id === ref.modelId);
  const defaultKey = ref ? modelKey(ref) : '';
  // Flattens the providers into one list of models: two usable providers with two and three models
  // give five choices. Those that are not managed get the source "custom".
  const choices = usable.flatMap((from) =>
    from.models.map((each) => ({
      providerId: from.id,
      modelId: each.id,
      label: `${from.name} · ${nameOf(each)}`,
      description: each.description ?? null,
      pricing: each.pricing ?? null,
      source: from.managed ?? 'custom',
    })),
  );
  // When the model is no longer in its provider's list, the bare id from the reference is shown,
  // so the user still sees what is set. Without a reference the name is null and the button says
  // that nothing is chosen.
  const name = ref && assistantDisplayText(model ? nameOf(model) : ref.modelId);

  return (
    <>
      <Button title="点这里选择默认助手" disabled={!view || acting} onClick={() => setPicking(true)}>
        {name ? (
          <span>
            已选 {provider && `${assistantDisplayText(provider.name)} · `}
            <b>{name}</b>{' '}
            {!(model && provider && isUsable(provider)) && (
              <Badge tone="warn" title="未配置、已停用或缺少 API Key：没有指定助手的任务都会失败">
                不可用
              </Badge>
            )}
          </span>
        ) : (
          <b>{usable.length > 0 ? '未设置' : '还没有可用助手'}</b>
        )}
        <IconChevronRight size={14} />
      </Button>
      {picking && (
        <Drawer
          title="选择默认助手"
          subtitle="本机对话与批注任务未指定助手时使用 · 点卡片即选中"
          onClose={() => setPicking(false)}
        >
          <ModelPickerBody
            models={choices}
            defaultModel={choices.find((choice) => modelKey(choice) === defaultKey) ?? null}
            selected={defaultKey}
            onSelect={(key) => {
              // The drawer closes without waiting for the request, and the button keeps the former
              // choice until a new view arrives.
              void act('default-model', () =>
                invoke('local-agent:default-model', { model: modelRefOf(key) }),
              );
              setPicking(false);
            }}
          />
        </Drawer>
      )}
    </>
  );
}
