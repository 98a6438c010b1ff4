import { PERSONA_PINNED } from '../chapter/digests';
import { grouped } from '../state/amounts';
import { assistantDisplayText } from '../state/wording';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Note } from '../widgets/Note';
import { CopyReport } from './CopyReport';
import type { PersonaPaneProps } from './PersonaPanes';
import { personaMissingKeys } from './persona';
import styles from './Study.module.css';
import { BasePicker, PasteBox, ResultHint, VerdictBadge } from './StudyParts';
import { StyleResultView } from './StyleResultView';

export function PersonaSavePane({ session, state, bases }: PersonaPaneProps) {
  const { study } = session;
  const { result, wait, saving, savedAs } = state;
  const check = result?.check;
  const missing = result ? personaMissingKeys(result.value) : [];
  const { baseId } = bases;

  return (
    <section className={styles.pane} aria-label="存为人物声线">
      <div>
        <h3>查看或粘贴人物声线结果</h3>
        <ResultHint isAsked={wait !== null} path={session.resultPath()} />
      </div>
      <div className={styles.row}>
        <Button onClick={() => void study.readResult()}>读取待确认文件</Button>
        <span className={styles.dim}>或</span>
      </div>
      <PasteBox study={study} state={state} placeholder="把 云端助手 输出的 JSON 粘贴到这里…" />
      {missing.length > 0 && (
        <Note>
          <p>产物不完整：缺 {assistantDisplayText(missing.join('、'))}</p>
          <p>
            衡镜方法里最容易被偷懒掉的是「诚实边界」和「质量检验」——可以让 云端助手
            补上再存；也可以先存（会打上「不完整」标记）。
          </p>
        </Note>
      )}
      {check && (
        <CopyReport
          check={check}
          passed={`校验通过：没有照搬取证原文的连续 8 字，可迁移部分也没带出原书专名（比对 ${grouped(check.sourceChars)} 字）`}
          title="校验未通过"
          scope={`比对了 ${grouped(check.sourceChars)} 字取证原文，扫描产物 ${check.scanned} 条文本。`}
          copyAdvice="改法：只留「结构」，不留字面。"
          nameTitle={(count) => `「原创角色卡模板 / 可迁移写法」里带出了原书专名（${count} 个）`}
          nameHint={({ leakedIn }) => leakedIn}
          nameAdvice="这两节要完全去实体化，换成抽象类型词；研究笔记里提研究对象的名字没关系。"
        />
      )}
      {result && (
        <div className={styles.result}>
          <h3>解析成功</h3>
          <StyleResultView parsed={result.value} raw={state.pasted} pinnedKeys={PERSONA_PINNED} />
        </div>
      )}
      <BasePicker bases={bases} label="存入哪个库" placeholder="（还没有自己的参考库）" withCounts />
      <p className={styles.row}>
        将存为：
        <b>
          《{session.bookTitle()}》· 角色研究：{session.roleOf()}
        </b>
        <Badge>人物声线</Badge>
        <VerdictBadge check={check} />
      </p>
      {savedAs && <Note tone="ok">已存入：{savedAs}（去「逐章写作」的写作包里勾选，就会带进提示词）</Note>}
      <div className={styles.foot}>
        <Button onClick={() => session.go('prompt')}>← 上一步</Button>
        <Button
          variant="primary"
          busy={saving}
          disabled={!result || !baseId}
          onClick={() => baseId && void session.save(baseId).then(() => bases.reload())}
        >
          存为人物声线
        </Button>
      </div>
    </section>
  );
}
