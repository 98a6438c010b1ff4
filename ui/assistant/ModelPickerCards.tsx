import { useEffect, useRef, useState } from 'react';
import { reasonOf } from '../../common/errors';
import type { DesktopAgentModel } from '../../common/records/provider';
import type { UsageToday } from '../../common/records/usage';
import { assistantCachePrice, assistantPrice } from '../state/chat-models';
import { BACKGROUND, invoke } from '../state/request';
import { assistantDisplayText } from '../state/wording';
import { Badge } from '../widgets/Badge';
import { IconCheck } from '../widgets/icons';
import { Progress } from '../widgets/Progress';
import { desktopModelKey, groupDesktopModels } from './desktop-agent';
import styles from './ModelPickerCards.module.css';

export interface ModelChoiceProps {
  models: readonly DesktopAgentModel[];
  defaultModel: DesktopAgentModel | null;
  /** Model key. */
  selected: string;
  onSelect: (key: string) => void;
}

const ModelPickerCards = ({ models, defaultModel, selected, onSelect }: ModelChoiceProps) =>
  groupDesktopModels(models).map(({ prefix, items }) => (
    <section key={desktopModelKey(items[0]?.model)} className={styles.group}>
      {prefix && <h3>{prefix}</h3>}
      {items.map(({ name, model }) => {
        const key = desktopModelKey(model);
        const { description, pricing, source } = model;
        return (
          <button
            key={key}
            type="button"
            className={styles.card}
            aria-pressed={key === selected}
            onClick={() => onSelect(key)}
          >
            <span className={styles.name}>
              <b>{name}</b>
              {key === desktopModelKey(defaultModel) && <Badge>默认</Badge>}
              {key === selected && <IconCheck size={15} />}
            </span>
            <span>{description ? assistantDisplayText(description) : '暂无简介'}</span>
            <small>{assistantPrice(pricing, source !== 'custom')}</small>
            {pricing && <small>{assistantCachePrice(pricing)}</small>}
          </button>
        );
      })}
    </section>
  ));

/** The cards under today's usage. */
export function ModelPickerBody(props: ModelChoiceProps) {
  const body = useRef<HTMLDivElement>(null);
  useEffect(() => {
    body.current?.querySelector('[aria-pressed="true"]')?.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <div ref={body} className={styles.body}>
      <TodayUsage />
      <ModelPickerCards {...props} />
    </div>
  );
}

const amount = (points: number) => points.toFixed(2);

/** How much of today's allowance is used, in percent. */
const usedPercent = ({ limitCny, remainingCny }: Pick<UsageToday, 'limitCny' | 'remainingCny'>) =>
  limitCny > 0 ? Math.min(100, Math.round(((limitCny - remainingCny) / limitCny) * 100)) : 0;

function TodayUsage() {
  const [usage, setUsage] = useState<UsageToday | null>(null);
  const [failure, setFailure] = useState('');
  useEffect(() => {
    let shown = true;
    invoke('agent:usage-today', undefined, BACKGROUND).then(
      (today) => shown && setUsage(today),
      (error) => shown && setFailure(assistantDisplayText(reasonOf(error))),
    );
    return () => {
      shown = false;
    };
  }, []);
  if (failure) return <p className={styles.usage}>额度读取失败：{failure}</p>;
  if (!usage) return <p className={styles.usage}>额度读取中…</p>;
  const { unlimited, costCny, limitCny, remainingCny } = usage;
  return (
    <div className={styles.usage}>
      <p>
        <span>今日额度</span>
        {unlimited ? (
          <span>不限量 · 已用 {amount(costCny)} 积分</span>
        ) : (
          <span>
            已用 {amount(costCny)} / {amount(limitCny)} 积分 <b>· 剩余 {amount(remainingCny)} 积分</b>
          </span>
        )}
      </p>
      {!unlimited && <Progress label="今日额度" value={usedPercent(usage) / 100} />}
    </div>
  );
}
