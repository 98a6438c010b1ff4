/*
 * Shows the account's active gateway keys with a button to revoke each, and above them today's
 * calls, cost and traffic. Keys and usage are two separate loads, so either can be on screen
 * before the other. Both are read again when the providers change, after a key is revoked and on a
 * retry.
 */
import { useEffect } from 'react';
import { reasonOf } from '../../../common/errors';
import type { GatewayKey, GatewayUsageDay } from '../../../common/records/gateway';
import { fmtPoints } from '../../state/amounts';
import { BACKGROUND, invoke, on } from '../../state/request';
import { dayAndTime } from '../../state/time';
import { assistantDisplayText } from '../../state/wording';
import { Button } from '../../widgets/Button';
import { Card } from '../../widgets/Card';
import { useInlineConfirmAt } from '../../widgets/InlineConfirm';
import { SettingRow } from '../SettingRow';
import { fmtTrafficBytes } from '../usage-texts';
import { useLoad } from '../use-load';
import { useStep } from '../use-step';

/** This account's keys for the service's models, and what was used of them today. */
export function GatewayCard() {
  const keys = useLoad(() => invoke('gateway:keys', {}, BACKGROUND));
  const usage = useLoad(() => invoke('gateway:usage', { days: 7 }, BACKGROUND));
  const { running, run } = useStep();
  const { ask, barAt, pending } = useInlineConfirmAt();
  // Takes the last day of the list for today, so the days have to come oldest first. With no days,
  // or before they are loaded, this is undefined and the row is left out.
  const today = usage.data?.days.at(-1);
  // Stays undefined until the keys are there, which keeps "no key yet" apart from "not loaded":
  // only a loaded list without an active key shows the hint on how to get one.
  const active = keys.data?.filter((key) => key.active);

  // Taken out of the load objects so that the effect depends on the two functions alone and not on
  // whatever else those objects hold.
  const reloadKeys = keys.reload;
  const reloadUsage = usage.reload;
  // Hands what `on` returns to React as the cleanup, so the subscription ends with the card or
  // when a reload function is replaced.
  useEffect(
    () =>
      on('agent:providers-changed', () => {
        void reloadKeys();
        void reloadUsage();
      }),
    [reloadKeys, reloadUsage],
  );

  // The question appears below the key's own row, as its id is used both for `ask` and for
  // `barAt`.
  const revoke = async ({ id, name, keyPrefix, deviceId }: GatewayKey) => {
    // Only a key that belongs to a device gets the addition that the device will ask for a new one
    // by itself.
    const again = deviceId ? '；那台电脑下次同步云端助手或调用失败时会自动重新申请' : '';
    const sure = await ask(id, {
      message: `吊销密钥「${name}（${keyPrefix}…）」？使用它的设备将立即无法调用云端助手${again}。`,
      okText: '吊销',
      danger: true,
    });
    if (!sure) return;
    // With the key's id as the name of the step, one row shows as busy while the buttons of all
    // rows are disabled.
    await run(id, async () => {
      await invoke('gateway:key-revoke', { id });
      // Comes after the revoke, so the key is gone from the active ones on the next read; the two
      // loads don't depend on each other and run side by side.
      await Promise.all([reloadKeys(), reloadUsage()]);
    });
  };

  return (
    <Card
      title="栖墨云端助手：密钥与用量"
      hint="每台设备使用本账户独立的网关密钥；调用按实际 token 计入「今日云端助手额度」，并记录传输字节数"
    >
      {today && (
        <SettingRow
          title={`今日 ${today.requests} 次调用 · ${fmtPoints(today.costCny)}`}
          hint={usedText(today)}
        />
      )}
      {!keys.data && keys.error === null && <SettingRow hint="读取中…" />}
      {keys.error !== null && (
        <SettingRow title={<span role="alert">读取失败：{assistantDisplayText(reasonOf(keys.error))}</span>}>
          <Button
            size="sm"
            onClick={() => {
              void reloadKeys();
              void reloadUsage();
            }}
          >
            重试
          </Button>
        </SettingRow>
      )}
      {active?.length === 0 && (
        <SettingRow hint="本账户还没有网关密钥。点上方「获取最新云端小助手」会为本设备自动申请一把。" />
      )}
      {active?.map((key) => (
        <SettingRow
          key={key.id}
          title={
            <>
              {key.name} <code>{key.keyPrefix}…</code>
            </>
          }
          hint={`创建于 ${dayAndTime(key.createdAt)} · ${key.lastUsedAt ? `最近使用 ${dayAndTime(key.lastUsedAt)}` : '尚未使用'}`}
          below={barAt(key.id)}
        >
          <Button
            size="sm"
            busy={running === key.id}
            disabled={running !== null || pending}
            onClick={() => revoke(key)}
          >
            {running === key.id ? '吊销中…' : '吊销'}
          </Button>
        </SettingRow>
      ))}
    </Card>
  );
}

/**
 * Traffic is both directions together: 1024 bytes sent and 2048 received are formatted as 3072.
 * The token counts stay apart and are grouped by the user's locale.
 */
const usedText = ({ tokensIn, tokensOut, requestBytes, responseBytes }: GatewayUsageDay) =>
  `输入 ${tokensIn.toLocaleString()} / 输出 ${tokensOut.toLocaleString()} tokens · 流量 ${fmtTrafficBytes(requestBytes + responseBytes)}`;
