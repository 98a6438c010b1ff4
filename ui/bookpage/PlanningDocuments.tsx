import { PLANNING_SOURCE } from '../book/planning-docs';
import type { PlanningDoc, PlanningKey } from '../book/resources';
import { Button } from '../widgets/Button';
import { Dim } from '../widgets/Dim';
import { IconEdit, IconExternalLink } from '../widgets/icons';
import { CollapsedText } from './CollapsedText';
import styles from './PlanningDocuments.module.css';
import { Section } from './parts';
import { shownText, type Topic } from './passages';
import { openDocument, type TabProps } from './tab-context';

interface PlanningDocumentsProps extends TabProps {
  steps: readonly PlanningKey[];
  /** Shows only what the documents say on it. */
  topic?: Topic;
}

function headingOf({ title, source }: PlanningDoc, topic?: Topic): string {
  const what =
    topic === 'places' ? '世界观规划（地点来源）' : topic === 'hooks' ? `${title}中的伏笔与爽点规划` : title;
  return `${what} · ${PLANNING_SOURCE[source]}`;
}

/** What the planning steps say, from the book's files and from the planning record. */
export function PlanningDocuments({ ctx, steps, topic }: PlanningDocumentsProps) {
  const documents = ctx.res?.planning.filter(({ key }) => steps.includes(key)) ?? [];
  return documents
    .map((document) => ({ document, text: shownText(document.text, topic) }))
    .filter(({ text }) => text !== '')
    .map(({ document, text }) => {
      const { key, source, path, nodeId, canReview, canonDifferent } = document;
      const differs = documents.some((other) => other.key === key && other.source !== source);
      return (
        <Section
          key={`${key} ${source}`}
          title={headingOf(document, topic)}
          actions={
            <>
              {path && nodeId && (
                <Button
                  size="sm"
                  variant="ghost"
                  icon={<IconExternalLink size={14} />}
                  onClick={() => openDocument(ctx.workspaceId, { nodeId, path })}
                >
                  打开原文件
                </Button>
              )}
              {canReview && (
                <Button
                  size="sm"
                  variant="ghost"
                  icon={<IconEdit size={14} />}
                  onClick={() => ctx.editPlanning(key)}
                >
                  在规划中心编辑
                </Button>
              )}
            </>
          }
        >
          {differs && <Dim>规划文件与规划记录的内容不同，请到规划中心核对后再修改。</Dim>}
          {canonDifferent && <Dim>这份内容与设定集中的同项规划不同，请到规划中心核对。</Dim>}
          <div className={styles.text}>
            <CollapsedText text={text} lines={10} />
          </div>
        </Section>
      );
    });
}
