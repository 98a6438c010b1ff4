import { useEffect, useState } from 'react';
import { nodeAt } from '../../common/tree';
import { LADDER_PATH } from '../book/layout';
import { isLimited, WORLD_KINDS } from '../book/resource-gaps';
import type { BookResources } from '../book/resources';
import { readTree } from '../book/tree';
import { useApp } from '../state/app-store';
import { BACKGROUND, invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { Dim } from '../widgets/Dim';
import { IconBook, IconExternalLink, IconGrid, IconTag } from '../widgets/icons';
import { CollapsedText } from './CollapsedText';
import { PlanningDocuments } from './PlanningDocuments';
import { CanonUnread, NoResources, Section } from './parts';
import parts from './parts.module.css';
import { type BookTabContext, openDocument, type TabProps } from './tab-context';
import styles from './WorldTab.module.css';
import { type WorldEntry, worldEntries } from './world-entries';

const CATEGORY = {
  world: { label: '世界观', icon: IconBook },
  faction: { label: '势力', icon: IconGrid },
  glossary: { label: '术语', icon: IconTag },
} as const;

const MAX_UPDATES = 10;

/** The world of the book: its planning, its setting collection, and what chapters added to it. */
export function WorldTab({ ctx }: TabProps) {
  const { workspaceId, res, loading } = ctx;
  return (
    <div className={parts.tab}>
      <Section
        title="世界观"
        actions={
          <Button
            size="sm"
            icon={<IconExternalLink size={14} />}
            onClick={() => useApp.getState().openKnowledgeFor(workspaceId)}
          >
            在知识库里编辑
          </Button>
        }
      >
        {res ? (
          <Dim>这里展示本书的世界观规划及设定集内容。需要修改时可打开对应原文。</Dim>
        ) : (
          <NoResources loading={loading} />
        )}
      </Section>
      {res && <World ctx={ctx} res={res} />}
    </div>
  );
}

function World({ ctx, res }: TabProps & { res: BookResources }) {
  const { canon, canonReadFailed, ladder } = res;
  const ladderFile = useLadderFile(ctx);
  const entries = worldEntries(canon);
  return (
    <>
      <PlanningDocuments ctx={ctx} steps={['world', 'faction']} />
      {canonReadFailed && <CanonUnread />}
      {ladder && (
        <p className={parts.row}>
          这本书有成长阶梯（{ladder.roles} 个角色、{ladder.relationLinks} 条人际关系），在 {LADDER_PATH}
          {ladderFile && (
            <Button size="sm" onClick={() => openDocument(ctx.workspaceId, ladderFile)}>
              打开
            </Button>
          )}
        </p>
      )}
      {entries.map((entry) => (
        <Entry key={entry.entryId} workspaceId={ctx.workspaceId} entry={entry} />
      ))}
      {entries.length === 0 && <Dim>{noWorld(res)}</Dim>}
    </>
  );
}

function noWorld(res: BookResources): string {
  if (res.canonReadFailed) return '设定集暂时读不到';
  if (isLimited(res, WORLD_KINDS)) return '世界观设定未全部载入，请在知识库查看';
  if (res.planning.some(({ key }) => key === 'world' || key === 'faction')) {
    return '设定集暂无世界观条目，上方可查看规划原文。';
  }
  return '暂无世界观、势力或术语；可在九步规划第 3、5 步填写。';
}

/** The file of the growth ladder, once it is found. */
function useLadderFile({ workspaceId, res }: BookTabContext) {
  const [file, setFile] = useState<{ readonly nodeId: string; readonly path: string } | null>(null);
  const hasLadder = Boolean(res?.ladder);
  const loadedAt = res?.loadedAt;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the file may be another one after each reading of the book.
  useEffect(() => {
    setFile(null);
    if (!hasLadder) return;
    let isCurrent = true;
    readTree(invoke, workspaceId, BACKGROUND).then(
      (tree) => {
        const node = nodeAt(tree, LADDER_PATH);
        if (isCurrent && node) setFile({ nodeId: node.id, path: node.path });
      },
      // Without it there is only no button.
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [workspaceId, hasLadder, loadedAt]);
  return file;
}

function Entry({ workspaceId, entry }: { workspaceId: string; entry: WorldEntry }) {
  const { entryId, entryTitle, category, sections, updates } = entry;
  const { label, icon: CategoryIcon } = CATEGORY[category];
  return (
    <article className={styles.entry}>
      <header>
        <CategoryIcon size={16} />
        <h2>{entryTitle}</h2>
        <Dim>
          {label} · {sections.length} 个部分
        </Dim>
        <Button
          size="sm"
          variant="ghost"
          icon={<IconExternalLink size={14} />}
          onClick={() => useApp.getState().openKnowledgeFor(workspaceId, entryId)}
        >
          查看这条原文
        </Button>
      </header>
      {sections.map(({ key, title, text }) => (
        <section key={key}>
          <h3>{title}</h3>
          <CollapsedText text={text} lines={8} />
        </section>
      ))}
      {updates.length > 0 && (
        <section className={styles.updates}>
          <h3>结算补充</h3>
          <ul>
            {updates.slice(0, MAX_UPDATES).map(({ chapter, text }) => (
              <li key={`${chapter} ${text}`}>
                第 {chapter} 章：{text}
              </li>
            ))}
          </ul>
          {updates.length > MAX_UPDATES && <Dim>…共 {updates.length} 条</Dim>}
        </section>
      )}
    </article>
  );
}
