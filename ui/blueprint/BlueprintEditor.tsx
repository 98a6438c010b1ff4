import { useState } from 'react';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import styles from './BlueprintEditor.module.css';
import type { FieldKey } from './blueprint';
import { useBlueprintDrawer } from './drawer-store';
import { FieldCard } from './FieldCard';
import { BODY_KEYS } from './field-texts';
import { OriginBadge } from './OriginBadge';
import { RawResult } from './RawResult';
import { RoundStatus } from './RoundStatus';
import screen from './Screen.module.css';
import { StepFoot } from './StepFoot';
import { TargetLength } from './TargetLength';
import { useBlueprintEditor } from './use-blueprint-editor';

const TITLE_KEYS = ['titles', 'oneLine', 'synopsis'] as const satisfies readonly FieldKey[];

/** The blueprint, field by field: to be changed by hand, redone by the assistant, and confirmed. */
export function BlueprintEditor({ ws }: { ws: string }) {
  const editing = useBlueprintEditor(ws);
  const { blueprint, loading, loadError, round, edited, saving, cardError, runFailure, redo, activeRedo } =
    editing;
  const { go, hide } = useBlueprintDrawer.getState();
  const [lengthError, setLengthError] = useState('');

  if (loading) return <EmptyState kind="loading" title="正在读这本书的蓝图…" />;
  if (loadError || !blueprint) {
    return (
      <EmptyState
        kind={loadError ? 'failed' : 'empty'}
        title={loadError ? `蓝图文件读不出来：${loadError}` : '还没有蓝图。'}
        action={<Button onClick={() => go({ step: 'launch' })}>回到起点</Button>}
      />
    );
  }
  const isBlocked = edited !== null || redo !== null || saving || round.isActive;
  const isHeld = isBlocked || lengthError !== '';
  const cards = (keys: readonly FieldKey[]) =>
    keys.map((key) => <FieldCard key={key} ws={ws} blueprint={blueprint} fieldKey={key} editing={editing} />);
  return (
    <div className={screen.screen}>
      <div className={styles.intro}>
        <p>下面每一块都可以改；改过的会标成「已确认」，重新生成时不会再动它。</p>
        <p className={styles.legend}>
          来源：
          {(['author', 'ai', 'confirmed'] as const).map((origin) => (
            <OriginBadge key={origin} origin={origin} />
          ))}
        </p>
      </div>
      <div>
        <TargetLength
          wanChars={blueprint.length.wanChars}
          error={lengthError}
          onError={setLengthError}
          onChange={(wanChars) => void editing.saveLength(wanChars)}
          disabled={isBlocked}
        />
        {cardError?.key === 'length' && (
          <p role="alert" className={screen.error}>
            {cardError.message}
          </p>
        )}
      </div>
      <section className={styles.cards} aria-label="书名与简介">
        <h3>书名与简介</h3>
        {cards(TITLE_KEYS)}
      </section>
      <div className={styles.cards}>{cards(BODY_KEYS)}</div>
      <RawResult
        error={runFailure.message}
        raw={runFailure.raw}
        disabled={round.isActive}
        onRetry={editing.regenerate}
      />
      <StepFoot>
        {round.isActive && !activeRedo ? (
          <RoundStatus ws={ws} text={round.status} canStop={round.canStop} />
        ) : (
          <>
            <Button disabled={saving || round.isActive} onClick={() => go({ step: 'launch' })}>
              回到起点
            </Button>
            <Button disabled={isHeld || !editing.hasOwn} onClick={editing.regenerate}>
              重新生成蓝图
            </Button>
            <span className={`${screen.note} ${screen.back}`}>
              {!editing.hasOwn && '每一块都定下来了，没有可以重新生成的'}
            </span>
            <Button onClick={hide}>先到这里</Button>
            <Button variant="primary" disabled={isHeld} onClick={() => go({ step: 'land' })}>
              确认并写入 →
            </Button>
          </>
        )}
      </StepFoot>
    </div>
  );
}
