import { structureResearchResultPath } from '../book/layout';
import { WRITING_FORM_LABELS } from '../book/scene-plan';
import type { StructureMechanism, StructureResearch, StructureUnit } from '../chapter/structure-research';
import { Button } from '../widgets/Button';
import { Card } from '../widgets/Card';
import { Disclosure } from '../widgets/Disclosure';
import { Note } from '../widgets/Note';
import styles from './Study.module.css';
import { BasePicker, PasteBox } from './StudyParts';
import type { StructureSession } from './structure-session';
import type { StudyState } from './study-session';
import { useReferenceBases } from './use-reference-bases';

const BASES = {
  question: {
    title: '新建研究参考库',
    label: '库名称',
    defaultValue: '素材工坊 · 结构研究',
    okText: '创建',
  },
};

interface StructureResultProps {
  session: StructureSession;
  state: StudyState<StructureResearch>;
  active: boolean;
}

export function StructureResult({ session, state, active }: StructureResultProps) {
  const bases = useReferenceBases(active, BASES);
  const { study } = session;
  const { entry, openedAs, pasted, result, error, saving, savedAs } = state;
  const isUnchecked = pasted.trim() !== '' && !result && !error;
  const { baseId } = bases;
  return (
    <section className={styles.pane} aria-label="研究结果">
      <h3>回读或粘贴研究结果</h3>
      <div className={styles.row}>
        <Button disabled={!entry} onClick={() => void study.readResult()}>
          回读研究结果
        </Button>
        <code className={styles.dim}>{structureResearchResultPath(openedAs || '参考书')}</code>
      </div>
      <PasteBox
        study={study}
        state={state}
        placeholder="粘贴 structure-research.v1 JSON；至少有一个带来源章与短证据的研究单元"
      />
      {isUnchecked && (
        <Note
          action={
            <Button size="sm" onClick={() => study.parse(pasted)}>
              重新核对
            </Button>
          }
        >
          上面的结果还没有按现在选的书和范围核对，核对后才能保存。
        </Note>
      )}
      {result && <ResearchPreview research={result} />}
      <div className={styles.foot}>
        <BasePicker bases={bases} label="存入个人参考库" placeholder="尚无个人参考库" />
        <Button
          variant="primary"
          busy={saving}
          disabled={!result || !baseId}
          title={isUnchecked ? '上面的结果要先按现在的范围重新核对' : undefined}
          onClick={() => baseId && void session.save(baseId)}
        >
          存为参考研究
        </Button>
      </div>
      {savedAs && <Note tone="ok">已保存：{savedAs}。可在逐章写作中显式选择研究机制。</Note>}
    </section>
  );
}

function ResearchPreview({ research }: { research: StructureResearch }) {
  const { verification, mechanisms, units } = research;
  const isMatched = verification.status === 'matched';
  return (
    <div className={styles.result}>
      <Note tone={isMatched ? 'ok' : 'warn'}>
        {isMatched
          ? '短证据已在本次所选来源中核对；分析与适用性仍需作者复核。'
          : '未校验：当前没有本机来源可核对，不能把分析当成已确认事实。'}
        原书观察与可迁移机制分开显示，后续只能显式选择采用。
      </Note>
      <h3>可迁移机制</h3>
      {mechanisms.map((mechanism) => (
        <Mechanism key={mechanism.name + mechanism.principle} {...mechanism} />
      ))}
      <Disclosure summary="查看原书观察与短证据（不是本书事实）">
        {units.map((unit) => (
          <Unit key={unit.name + unit.citations[0]!.quote} {...unit} />
        ))}
      </Disclosure>
    </div>
  );
}

const Mechanism = (mechanism: StructureMechanism) => (
  <Card title={mechanism.name} hint={mechanism.principle}>
    <dl className={styles.facts}>
      <dt>适用：</dt>
      <dd>
        {mechanism.forms.map((form) => WRITING_FORM_LABELS[form]).join(' / ')} ·{' '}
        {mechanism.genres.join(' / ') || '题材未限定，采用前核对'}
      </dd>
      <dt>前提：</dt>
      <dd>{mechanism.prerequisites}</dd>
      <dt>不适用：</dt>
      <dd>{mechanism.limits}</dd>
      <dt>失败用法：</dt>
      <dd>{mechanism.failureModes}</dd>
      <dt>原创重设计：</dt>
      <dd>{mechanism.redesign}</dd>
    </dl>
  </Card>
);

function Unit({ name, citations, ...observed }: StructureUnit) {
  return (
    <div className={styles.result}>
      <h4>{name}</h4>
      <ul>
        {citations.map(({ sectionId, chapter, quote }) => (
          <li key={`${sectionId} ${quote}`}>
            {chapter}：“{quote}”
          </li>
        ))}
      </ul>
      <pre className={styles.source}>{JSON.stringify(observed, null, 2)}</pre>
    </div>
  );
}
