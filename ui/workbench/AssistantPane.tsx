import type { ReactNode } from 'react';
import { grouped } from '../state/amounts';
import { Button } from '../widgets/Button';
import { Card } from '../widgets/Card';
import { IconArrowRight } from '../widgets/icons';
import { Note } from '../widgets/Note';
import type { LoopProps } from './Loop';
import { Line } from './parts';
import styles from './SidePanel.module.css';

type Jump = (step: number, label: string) => ReactNode;

/** The steps of the chapter at a glance, beside its text. */
export function AssistantPane({ bench, goTo }: Pick<LoopProps, 'bench' | 'goTo'>) {
  const { flow, hasDraft, saveFirst, editorDirty, verdict } = bench;
  const { editedSettled, summaryOk, pack, packBusy } = flow;
  const jump: Jump = (step, label) => (
    <Button size="sm" variant="ghost" onClick={() => goTo(step)}>
      {label}
    </Button>
  );
  return (
    <div className={styles.pane}>
      <Card title="本章意图" actions={jump(0, '编辑')}>
        <Line label="章名">{flow.title || '尚未填写'}</Line>
        <Line label="目标字数">{grouped(flow.targetWords)} 字</Line>
        <Line label="本章要点">{flow.intent.trim() || '尚未填写，可从章纲采用或自己填写'}</Line>
      </Card>
      <Card title="写作包" actions={jump(1, '查看与选择')}>
        <p>{packBusy ? '正在组装…' : pack ? '已组装，发送前可核对来源' : '尚未组装，交给助手时会自动组装'}</p>
        <Line label="文风">{chosenText(bench, flow.styleIds)}</Line>
        <Line label="人物声线">{chosenText(bench, flow.personaIds)}</Line>
      </Card>
      <Card title="自检 / 审稿" actions={jump(3, '查看')}>
        <p>
          {editorDirty
            ? '正文有未保存的修改，保存后重新自检'
            : !hasDraft
              ? '保存正文后自动进行本机自检'
              : verdict
                ? `本机自检：${verdict.text}`
                : '正在读取自检结果'}
        </p>
        {flow.auditReviewNeeded && <Note>正文已修改，审稿结果需要重新核对</Note>}
      </Card>
      <Card>
        <Button variant="primary" disabled={!hasDraft || saveFirst} onClick={flow.goSettle}>
          {editedSettled ? '重新结算本章' : summaryOk ? '再次结算本章' : '前往本章结算'}
          <IconArrowRight size={14} />
        </Button>
        <p className={styles.dim}>
          {editedSettled
            ? '正文已修改，请重新核对结算结果。'
            : summaryOk
              ? '已有结算摘要，下一章可读取前情。'
              : '结算后可核对并写入摘要、伏笔与设定。'}
        </p>
      </Card>
    </div>
  );
}

function chosenText({ materials }: LoopProps['bench'], ids: readonly string[]): string {
  switch (materials.status) {
    case 'ready':
      return `已选 ${ids.length} 项`;
    case 'error':
      return '读取失败';
    case 'loading':
      return '读取中…';
  }
}
