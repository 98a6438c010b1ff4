import { type ReactNode, useState } from 'react';
import { useBooks } from '../book/book-state';
import { BLUEPRINT_DRAFT_DIR } from '../book/layout';
import { useOneClick } from '../oneclick/one-click-store';
import { useApp } from '../state/app-store';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { TextLink } from '../widgets/TextLink';
import { BookChoice } from './BookChoice';
import { type Blueprint, START_KINDS } from './blueprint';
import { useBlueprintDrawer } from './drawer-store';
import styles from './LaunchStep.module.css';
import { WHY_NOT } from './landing';
import screen from './Screen.module.css';
import { STARTS } from './starts';
import { TargetLength } from './TargetLength';
import { useLaunchCheck } from './use-launch-check';

function planStepByStep() {
  useBlueprintDrawer.getState().hide();
  useApp.getState().openMode('write', 'plan');
}

/** The first step: a book, its length, and the way to begin. */
export function LaunchStep() {
  const ws = useBlueprintDrawer((drawer) => drawer.ws);
  return ws ? <Launch ws={ws} /> : <BookChoice />;
}

function Launch({ ws }: { ws: string }) {
  const book = useBooks().books.find(({ id }) => id === ws);
  const { state, retry } = useLaunchCheck(book?.workspace);
  const name = `《${book?.name ?? '这本书'}》`;
  const another = <Button onClick={() => useBlueprintDrawer.getState().show(null)}>换一本</Button>;

  switch (state.kind) {
    case 'checking':
      return (
        <EmptyState kind="loading" title={`正在检查${name}能不能用蓝图模式…`} action={!book && another} />
      );
    case 'failed':
      return (
        <EmptyState
          kind="failed"
          title={`没能读到${name}的规划记录：${state.message}`}
          action={
            <Buttons>
              <Button onClick={retry}>重试</Button>
              {another}
            </Buttons>
          }
        />
      );
    case 'no':
      return (
        <EmptyState
          title={
            name + WHY_NOT[state.reason] + (state.reason === 'cloud' ? '可以用「逐步确认」规划它。' : '')
          }
          action={
            <Buttons>
              {state.reason !== 'not-local' && <Button onClick={planStepByStep}>逐步确认</Button>}
              {another}
            </Buttons>
          }
        />
      );
    case 'ready':
      return <Ready ws={ws} blueprint={state.blueprint} unreadable={state.unreadable} />;
  }
}

const Buttons = ({ children }: { children: ReactNode }) => <div className={screen.row}>{children}</div>;

interface ReadyProps {
  ws: string;
  blueprint: Blueprint | null;
  unreadable: string;
}

function Ready({ ws, blueprint, unreadable }: ReadyProps) {
  const { place, go, hide } = useBlueprintDrawer();
  const [lengthError, setLengthError] = useState('');
  return (
    <div className={screen.screen}>
      {blueprint && blueprint.confirmedAt === null && (
        <div className={screen.waiting}>
          <p>
            上次的蓝图：{STARTS[blueprint.start].title}，约 {blueprint.length.wanChars} 万字，
            {new Date(blueprint.updatedAt).toLocaleString('zh-CN')}
          </p>
          <Button onClick={() => go({ step: 'edit', start: blueprint.start })}>继续上次的</Button>
        </div>
      )}
      {unreadable && (
        <p className={screen.trouble} role="alert">
          蓝图文件读不出来：{unreadable}。可以从头再生成一份（会覆盖它）。
        </p>
      )}
      <TargetLength
        wanChars={place.wanChars}
        error={lengthError}
        onError={setLengthError}
        onChange={(wanChars) => go({ wanChars })}
      />
      <ul className={styles.starts}>
        {START_KINDS.map((start) => {
          const { title, detail, action, time } = STARTS[start];
          return (
            <li key={start}>
              <button type="button" onClick={() => !lengthError && go({ step: 'start', start })}>
                <b>
                  {title}
                  {start === 'inspire' && <Badge tone="accent">新手推荐</Badge>}
                </b>
                <span className={styles.detail}>{detail}</span>
                <span className={styles.action}>
                  {action}
                  <small>{time}</small>
                </span>
              </button>
            </li>
          );
        })}
      </ul>
      <p className={styles.outlook}>
        三种方式都先生成蓝图，确认后才写入这本书。
        {blueprint && `新的会换掉上次的蓝图；你改过的那份会留在「${BLUEPRINT_DRAFT_DIR}」里。`}
        <br />
        想用原来的做法：<TextLink onClick={planStepByStep}>逐步确认</TextLink>
        {' · '}
        <TextLink
          onClick={() => {
            hide();
            useOneClick.getState().open(ws);
          }}
        >
          基于简介一键成书
        </TextLink>
      </p>
    </div>
  );
}
