import { type ReactNode, useEffect, useState } from 'react';
import { invalidateBookStats } from '../book/book-stats';
import { hooksOfCharacter } from '../book/card-edits';
import { type CharacterCard, type EntryRef, TIER_LABEL } from '../book/characters';
import { filesElsewhere, notReadHere } from '../book/files-elsewhere';
import { findChapter } from '../book/manuscript';
import { lacksSummaries } from '../book/resource-gaps';
import type { BookResources } from '../book/resources';
import type { CharacterTrack } from '../book/story-tracks';
import { HookLedgerPanel } from '../shelf/joined';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { Dim } from '../widgets/Dim';
import { Drawer } from '../widgets/Drawer';
import { MarkdownView } from '../widgets/MarkdownView';
import { CardEditDrawer } from './CardEditDrawer';
import styles from './CharacterDrawer.module.css';
import { CollapsedText } from './CollapsedText';
import { lacksRelations, RELATION_SOURCE, relationsOf, routeText } from './character-texts';
import { type HookItem, hookStatusText, readHookItems } from './hook-lines';
import parts from './parts.module.css';
import { openDocument } from './tab-context';

interface CharacterDrawerProps {
  workspaceId: string;
  /** Of the book. */
  title: string;
  card?: CharacterCard;
  /** An entry that gave no card, shown as it is. */
  raw?: EntryRef;
  resources: BookResources | null;
  onClose: () => void;
}

/** Everything that the book knows of one character. */
export function CharacterDrawer({ card, raw, ...drawer }: CharacterDrawerProps) {
  if (card) return <CardDrawer {...drawer} card={card} />;
  const { title, onClose } = drawer;
  return (
    <Drawer
      title={raw?.entryTitle ?? '人物'}
      subtitle={`《${title}》`}
      footer={<Button onClick={onClose}>关闭</Button>}
      onClose={onClose}
    >
      {raw ? <RawEntry key={raw.entryId} id={raw.entryId} /> : <Dim>暂时没有人物数据</Dim>}
    </Drawer>
  );
}

function RawEntry({ id }: { id: string }) {
  const [content, setContent] = useState<string | null>(null);
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    let isCurrent = true;
    invoke('knowledge:entry-get', { id }).then(
      (entry) => isCurrent && setContent(entry.content),
      () => isCurrent && setFailed(true),
    );
    return () => {
      isCurrent = false;
    };
  }, [id]);
  if (failed) return <Dim>暂时读不到这条设定</Dim>;
  return content === null ? <Dim>读取中…</Dim> : <MarkdownView source={content} />;
}

type CardDrawerProps = Omit<CharacterDrawerProps, 'card' | 'raw'> & { card: CharacterCard };

function CardDrawer({ workspaceId, title, card, resources, onClose }: CardDrawerProps) {
  const { name, tier, roleText, fields, source } = card;
  const [isEditing, setEditing] = useState(false);
  const [isLedgerOpen, setLedgerOpen] = useState(false);
  const [revision, setRevision] = useState(0);
  const closeLedger = () => {
    setLedgerOpen(false);
    setRevision(revision + 1);
    invalidateBookStats(workspaceId);
  };
  return (
    <>
      <Drawer
        title={name}
        subtitle={`《${title}》 · ${TIER_LABEL[tier]}`}
        footer={
          <>
            <Button onClick={onClose}>关闭</Button>
            <Button
              variant="primary"
              disabled={source.kind !== 'entry'}
              title={source.kind === 'ladder' ? '来自成长阶梯文件：在规划里改' : undefined}
              onClick={() => setEditing(true)}
            >
              改这张卡
            </Button>
          </>
        }
        onClose={onClose}
      >
        <div className={styles.body}>
          {roleText && <Facts facts={[['定位', roleText]]} />}
          <Group title="设定">
            <Facts facts={fields.map(({ label, text }) => [label, text])} />
          </Group>
          <Story workspaceId={workspaceId} name={name} resources={resources} />
          <Relations name={name} resources={resources} />
          <Hooks key={`${card.key} ${revision}`} workspaceId={workspaceId} card={card} />
          <div>
            <Button onClick={() => setLedgerOpen(true)}>打开伏笔台账</Button>
          </div>
        </div>
      </Drawer>
      {isEditing && source.kind === 'entry' && (
        <CardEditDrawer
          workspaceId={workspaceId}
          bookTitle={title}
          card={card}
          source={source}
          onClose={() => setEditing(false)}
          onChanged={onClose}
        />
      )}
      {isLedgerOpen && <HookLedgerPanel workspaceId={workspaceId} onClose={closeLedger} />}
    </>
  );
}

const Group = ({ title, note, children }: { title: string; note?: string; children: ReactNode }) => (
  <section className={styles.group}>
    <h3>
      {title}
      {note && <small> {note}</small>}
    </h3>
    {children}
  </section>
);

const Facts = ({ facts }: { facts: readonly (readonly [label: string, text: string])[] }) => (
  <dl className={styles.facts}>
    {facts.map(([label, text]) => (
      <div key={label}>
        <dt>{label}</dt>
        <dd>{text || '—'}</dd>
      </div>
    ))}
  </dl>
);

interface OfCharacter {
  name: string;
  resources: BookResources | null;
}

const MAX_CHAPTERS = 40;

/** What the settled chapters tell of the character. */
function Story({ workspaceId, name, resources }: OfCharacter & { workspaceId: string }) {
  const track = resources?.tracks.find((each) => each.name === name);
  const isElsewhere = resources !== null && !resources.filesKnown;
  const isLacking = resources !== null && lacksSummaries(resources);
  const { summaryWindow } = resources ?? {};
  const note = track && `· 依据第 ${track.latest.chapter} 章结算${isLacking ? '，记录不完整' : ''}`;
  return (
    <>
      <Group title="现在的状态" note={note}>
        {track ? (
          <Facts facts={latestFacts(track)} />
        ) : (
          <Dim>
            {isElsewhere
              ? notReadHere(workspaceId)
              : isLacking
                ? '章节摘要暂时读不全，无法确认人物状态'
                : '还没有结算记到这个人'}
          </Dim>
        )}
      </Group>
      {isLacking && <Dim>部分章节摘要暂时读不到，人物状态、出场章和行动路线可能不完整。</Dim>}
      {summaryWindow && (
        <Dim>
          人物状态、出场章和行动路线只统计最近 {summaryWindow.limit} 个已结算章的摘要（从第{' '}
          {summaryWindow.fromChapter} 章起）。
        </Dim>
      )}
      {isElsewhere &&
        ['出场章', '行动路线'].map((heading) => (
          <Group key={heading} title={heading}>
            <Dim>{notReadHere(workspaceId)}</Dim>
          </Group>
        ))}
      {track && resources && <Appearances workspaceId={workspaceId} track={track} rows={resources.rows} />}
      {track && track.route.length > 0 && (
        <Group title="行动路线">
          <CollapsedText text={routeText(track.route)} lines={4} />
        </Group>
      )}
    </>
  );
}

const latestFacts = ({ latest }: CharacterTrack) =>
  [
    ['位置', latest.location],
    ['状态', latest.condition],
    ['目标', latest.goal],
    ['已知', latest.knows],
    ['关系', latest.relation],
  ] as const;

interface AppearancesProps {
  workspaceId: string;
  track: CharacterTrack;
  rows: BookResources['rows'];
}

function Appearances({ workspaceId, track: { appearances }, rows }: AppearancesProps) {
  const written = appearances.flatMap((chapter) => findChapter(rows, chapter) ?? []);
  return (
    <Group title={`出场章（共 ${appearances.length} 章）`}>
      <div className={parts.row}>
        {written.slice(0, MAX_CHAPTERS).map((row) => (
          <Button key={row.ch} size="sm" onClick={() => openDocument(workspaceId, row)}>
            第 {row.ch} 章
          </Button>
        ))}
        {appearances.length > MAX_CHAPTERS && <Dim>…共 {appearances.length} 章</Dim>}
      </div>
    </Group>
  );
}

function Relations({ name, resources }: OfCharacter) {
  const own = relationsOf(resources?.relations ?? [], name);
  const elsewhere = resources?.filesKnown === false && filesElsewhere(resources.workspaceId, '记录');
  const isLacking = resources !== null && lacksRelations(resources);
  const count = elsewhere || (isLacking ? '数据不完整' : own.length);
  return (
    <Group title={`关系（${count}）`}>
      {own.length > 0 ? (
        <ul className={styles.rows}>
          {own.map(({ edge, other }) => (
            <li key={other}>
              <b>{other}</b>
              <span>
                {edge.label} · {RELATION_SOURCE[edge.source]}
                {edge.chapter !== null && ` · 第 ${edge.chapter} 章`}
              </span>
              {edge.note && <small>结算原文：{edge.note}</small>}
              {edge.plan && <small>计划：{edge.plan}</small>}
            </li>
          ))}
        </ul>
      ) : (
        <Dim>
          {elsewhere ? `关系${elsewhere}` : isLacking ? '关系来源暂时读不全' : '还没有记到这个人的关系'}
        </Dim>
      )}
    </Group>
  );
}

function Hooks({ workspaceId, card }: { workspaceId: string; card: CharacterCard }) {
  const [hooks, setHooks] = useState<readonly HookItem[] | null>(null);
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    let isCurrent = true;
    invoke('hooks:list', { workspaceId })
      .then(readHookItems)
      .then(
        (items) => isCurrent && setHooks(items),
        () => isCurrent && setFailed(true),
      );
    return () => {
      isCurrent = false;
    };
  }, [workspaceId]);

  const own = hooks && hooksOfCharacter(card, hooks);
  const count = own ? own.length : failed ? '暂时读不到' : '读取中…';
  return (
    <Group title={`相关伏笔（${count}）`}>
      {own && own.length > 0 ? (
        <ul className={styles.rows}>
          {own.map(({ id, title, status, plantedChapter }) => (
            <li key={id}>
              <b>{title}</b>
              <span>
                {hookStatusText(status)}
                {plantedChapter != null && ` · 第 ${plantedChapter} 章埋`}
              </span>
            </li>
          ))}
        </ul>
      ) : (
        <Dim>{own ? '没有和这个人相关的伏笔' : failed ? '伏笔暂时读不到' : '读取中…'}</Dim>
      )}
    </Group>
  );
}
