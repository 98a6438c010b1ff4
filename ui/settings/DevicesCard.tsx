import { reasonOf } from '../../common/errors';
import type { SignedInDevice } from '../../common/records/account';
import { toast } from '../state/app-store';
import { invoke } from '../state/request';
import { dayAndTime } from '../state/time';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Card } from '../widgets/Card';
import { useInlineConfirmAt } from '../widgets/InlineConfirm';
import { IconRefresh } from '../widgets/icons';
import { devicePlatformLabel } from './devices';
import { SettingRow } from './SettingRow';
import { useLoad } from './use-load';
import { useStep } from './use-step';

/** The devices that are signed in to this account. */
export function DevicesCard() {
  const { data, error, loading, reload } = useLoad(() => invoke('devices:list'));
  const { running, run } = useStep();
  const { ask, barAt } = useInlineConfirmAt();
  const devices = data?.items ?? [];

  const remove = async ({ id, name }: SignedInDevice) => {
    const sure = await ask(id, {
      title: '移除这台设备？',
      message: `「${name}」将退出登录，下次使用需要重新登录。`,
      okText: '移除',
      danger: true,
    });
    if (!sure) return;
    await run(id, async () => {
      await invoke('devices:revoke', { id });
      toast('ok', `已移除「${name}」`);
      await reload();
    });
  };

  return (
    <Card
      title="已登录设备"
      hint={[loading ? '正在读取…' : data && `已登录 ${data.activeCount ?? 0} 台`, '移除后会立即退出登录']
        .filter(Boolean)
        .join(' · ')}
      actions={
        <Button size="sm" icon={<IconRefresh size={14} />} disabled={loading} onClick={reload}>
          刷新
        </Button>
      }
    >
      {error !== null && (
        <SettingRow title={<span role="alert">{reasonOf(error, '读取设备列表失败')}</span>}>
          <Button size="sm" onClick={reload}>
            重试
          </Button>
        </SettingRow>
      )}
      {!loading && error === null && devices.length === 0 && <SettingRow title="还没有已登录设备" />}
      {devices.map((device) => (
        <SettingRow
          key={device.id}
          title={
            <>
              {device.name}
              {device.isCurrent && <Badge tone="accent">当前设备</Badge>}
              {device.isAgentHost && <Badge>托管电脑</Badge>}
            </>
          }
          hint={factsOf(device)}
          below={barAt(device.id)}
        >
          {!device.isCurrent && !device.isAgentHost && (
            <Button
              size="sm"
              busy={running === device.id}
              disabled={running !== null}
              onClick={() => remove(device)}
            >
              {running === device.id ? '移除中…' : '移除'}
            </Button>
          )}
        </SettingRow>
      ))}
      <SettingRow hint="当前设备请用「退出登录」；正在托管空间的电脑需先在电脑端解除托管，才能在其它设备上移除。" />
    </Card>
  );
}

const factsOf = ({ platform, appVersion, lastSeenAt }: SignedInDevice) =>
  [
    devicePlatformLabel(platform),
    appVersion && `v${appVersion}`,
    lastSeenAt ? `最近 ${dayAndTime(lastSeenAt)}` : '从未上线',
  ]
    .filter(Boolean)
    .join(' · ');
