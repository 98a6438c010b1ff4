import { nameOf } from '../../common/paths';
import { grouped } from '../state/amounts';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Note } from '../widgets/Note';
import { CopyReport } from './CopyReport';
import type { LeakedName, StyleOutputCheck } from './copy-check';
import styles from './Study.module.css';
import { BasePicker, PasteBox, ResultHint, VerdictBadge } from './StudyParts';
import type { StylePaneProps } from './StylePanes';
import { StyleResultView } from './StyleResultView';
import { styleTitle } from './style';
import { protocolOf } from './style-protocols';

const windowsOf = ({ sourceChars, gramCount }: StyleOutputCheck) =>
  [grouped(sourceChars), grouped(gramCount)] as const;

const whyName = ({ via, count, leakedIn }: LeakedName): string =>
  [
    via === 'speaker' ? '在原文里当过说话人' : '在原文里高频出现',
    `${count} 次`,
    ...(leakedIn ? [`产物里：${leakedIn}`] : []),
  ].join(' · ');

function StyleReport({ check }: { check: StyleOutputCheck }) {
  const [chars, windows] = windowsOf(check);
  return (
    <CopyReport
      check={check}
      passed={`合规校验通过：未发现照搬原文的连续 8 字片段，也未残留原书实体 （比对 ${chars} 字原文 / ${windows} 个 8 字窗口）`}
      title="校验未通过 —— 建议让它重跑，或手工改掉标出的部分"
      scope={`比对了实际投喂的 ${chars} 字原文（${windows} 个 8 字窗口）， 扫描产物 ${check.scanned} 条文本。`}
      copyAdvice="改法：换说法、换比喻本体，只保留「结构」而不是字面。"
      nameTitle={(count) => `残留原书实体（${count} 个）`}
      nameHint={whyName}
      nameAdvice="这些是原文沿用的人名 / 地名 / 门派 / 功法等实体，必须整套换成你自己新造的。 悬停可看它凭什么被判成实体。"
    />
  );
}

export function StyleSavePane({ session, state, style, bases }: StylePaneProps) {
  const { study } = session;
  const { entry, result, wait, saving, savedAs } = state;
  const { baseId, entries } = bases;
  const path = session.resultPath();
  const why = !result ? '先解析出合法 JSON' : !baseId ? '先选一个参考库' : undefined;
  return (
    <section className={styles.pane} aria-label="存为文风">
      <div>
        <h3>查看或粘贴文风结果</h3>
        <ResultHint isAsked={wait !== null} path={path}>
          <b>字段不固定也没关系</b>——原样保存，预览按 key 展示。
        </ResultHint>
      </div>
      <div className={styles.row}>
        <Button onClick={() => void study.readResult()}>读取 {nameOf(path)}</Button>
        <span className={styles.dim}>或</span>
      </div>
      <PasteBox
        study={study}
        state={state}
        placeholder="把 云端助手 输出的 JSON 粘贴到这里…"
        advice="（请修成合法 JSON 后再保存）"
      />
      {result?.check && <StyleReport check={result.check} />}
      {result && (
        <div className={styles.result}>
          <h3>解析成功 · {Object.keys(result.value).length} 个顶层键</h3>
          <StyleResultView parsed={result.value} raw={state.pasted} />
        </div>
      )}
      <BasePicker bases={bases} label="存入哪个库" placeholder="（还没有自己的参考库）" withCounts />
      {entry && (
        <p className={styles.row}>
          将存为：<b>{styleTitle(entry.title, entries)}</b>
          <Badge>文风</Badge>
          <Badge>{protocolOf(style.protocol).name}</Badge>
          <VerdictBadge check={result?.check} />
        </p>
      )}
      {savedAs && <Note tone="ok">已存入：{savedAs}（去「知识库」可以看到，写手构思里可按需注入）</Note>}
      <div className={styles.foot}>
        <Button onClick={() => session.go('prompt')}>← 上一步</Button>
        <Button
          variant="primary"
          title={why}
          busy={saving}
          disabled={why !== undefined}
          onClick={() => void session.save(baseId).then(() => bases.reload())}
        >
          存为文风基因
        </Button>
      </div>
    </section>
  );
}
