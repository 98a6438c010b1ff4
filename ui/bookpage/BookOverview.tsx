import { useState } from 'react';
import { head } from '../../common/text';
import { useBookModel } from '../book/book-model';
import { useBookProfile } from '../book/book-state';
import { nextActionOf } from '../book/next-action';
import { ResourceDigest } from '../book/ResourceDigest';
import { lacksSummaries } from '../book/resource-gaps';
import { chapterStateText } from '../book/storyline';
import { ExportBookDrawer } from '../shelf/ExportBookDrawer';
import { doNext } from '../shelf/open-work';
import { grouped } from '../state/amounts';
import { useApp } from '../state/app-store';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Dim } from '../widgets/Dim';
import { IconArrowRight, IconCheck, IconDownload } from '../widgets/icons';
import { LinkButton } from '../widgets/LinkButton';
import { Progress } from '../widgets/Progress';
import styles from './BookOverview.module.css';
import { overviewTiles, type Tile } from './overview-tiles';
import { NoText, Section } from './parts';
import parts from './parts.module.css';
import { TensionChart } from './TensionChart';
import { openDocument, type TabProps, whyNoMainLine } from './tab-context';
import { hasCurve, SHORT_WINDOW } from './tension';

const RECENT = 5;

/** Where the book stands, and the way to everything that is known of it. */
export function BookOverview({ ctx }: TabProps) {
  const { workspaceId, res, stats, loading, has, go } = ctx;
  const [profile] = useBookProfile(workspaceId);
  const next = stats && nextActionOf(stats);
  return (
    <div className={parts.tab}>
      <div className={styles.tiles}>
        {overviewTiles(ctx, profile.targetChapters).map((tile) => (
          <TileCard key={tile.label} tile={tile} ctx={ctx} />
        ))}
      </div>
      {next && (
        <div className={styles.next}>
          <IconArrowRight size={16} />
          <p>{next.text}</p>
          <Button size="sm" variant="primary" onClick={() => doNext(workspaceId, next.key)}>
            去做
          </Button>
        </div>
      )}
      {!next && loading && <Dim role="status">读取中…</Dim>}
      <Section
        title="最近章节"
        actions={has('chapters') && <LinkButton onClick={() => go('chapters')}>全部章节 →</LinkButton>}
      >
        <RecentChapters ctx={ctx} />
      </Section>
      <Section title="主线进度">
        <MainLine ctx={ctx} />
      </Section>
      {res && hasCurve(res.tension) && (
        <Section title="节奏" actions={<LinkButton onClick={() => go('chapters')}>看全部章节 →</LinkButton>}>
          <TensionChart
            compact
            points={res.tension}
            windowSize={SHORT_WINDOW}
            readFailed={lacksSummaries(res)}
          />
        </Section>
      )}
      <ResourceDigest workspaceId={workspaceId} has={has} onGo={go} />
      <ExportButton ctx={ctx} />
    </div>
  );
}

function TileCard({ tile: { label, value, note, tab, isAlarming }, ctx }: { tile: Tile } & TabProps) {
  const figure = (
    <>
      <span>{label}</span>
      <b className={styles.value}>{value}</b>
      <small>{note}</small>
    </>
  );
  return tab && ctx.has(tab) ? (
    <button type="button" className={styles.tile} data-alarm={isAlarming} onClick={() => ctx.go(tab)}>
      {figure}
    </button>
  ) : (
    <div className={styles.tile}>{figure}</div>
  );
}

function RecentChapters({ ctx: { workspaceId, res, loading } }: TabProps) {
  if (!res && loading) {
    return (
      <ul className={styles.chapters} aria-label="正在读取最近章节" aria-busy>
        {['a', 'b', 'c'].map((row) => (
          <li key={row} className={styles.waiting}>
            读取中…
          </li>
        ))}
      </ul>
    );
  }
  if (!res) return <Dim>暂时读不到</Dim>;
  if (res.rows.length === 0) return <NoText workspaceId={workspaceId} />;
  return (
    <ul className={styles.chapters}>
      {res.rows
        .slice(-RECENT)
        .reverse()
        .map((row) => (
          <li key={row.path}>
            <button type="button" onClick={() => openDocument(workspaceId, row)}>
              <span>
                <b className={styles.name}>
                  第 {row.ch} 章 {row.title}
                </b>
                <Badge tone={row.pending ? 'warn' : row.state === 'settled' ? 'ok' : undefined}>
                  {chapterStateText(row)}
                </Badge>
                <small>{[`${grouped(row.words)} 字`, row.settledAt].filter(Boolean).join(' · ')}</small>
              </span>
              {row.summary && <span className={styles.summary}>{row.summary}</span>}
            </button>
          </li>
        ))}
    </ul>
  );
}

function MainLine({ ctx: { res, loading } }: TabProps) {
  if (!res) return <Dim>{loading ? '读取中…' : '暂时读不到'}</Dim>;
  if (!res.mainLine) return <Dim>{whyNoMainLine(res)}</Dim>;
  return (
    <ol className={styles.nodes}>
      {res.mainLine.nodes.map(({ id, text, state, pct }) => (
        <li
          key={id}
          className={styles.node}
          data-state={state}
          title={`${id} · ${text}`}
          aria-current={state === 'current' && 'step'}
        >
          <span>
            {state === 'done' && <IconCheck size={13} />}
            {{ done: '', current: '▶ ', todo: '○ ' }[state]}
            <b>{id}</b> {head(text, 12)}
          </span>
          {state === 'current' && <Progress label={`${id} 的进度`} value={pct / 100} />}
        </li>
      ))}
    </ol>
  );
}

function ExportButton({ ctx: { workspaceId, title } }: TabProps) {
  const [profile] = useBookProfile(workspaceId);
  const model = useBookModel(workspaceId, profile);
  const [isOpen, setOpen] = useState(false);
  const isKnown = useApp(({ workspaces }) => workspaces.some(({ id }) => id === workspaceId));
  const isEmpty = model.chapters.length === 0;
  const why = model.loading ? '正在读取章节…' : model.error !== null ? '章节暂时读不到' : '还没有正文';
  return (
    <div>
      <Button
        icon={<IconDownload />}
        disabled={isEmpty}
        title={isEmpty ? why : undefined}
        onClick={() => setOpen(true)}
      >
        导出完稿（Markdown / TXT）
      </Button>
      {isOpen && isKnown && (
        <ExportBookDrawer
          workspaceId={workspaceId}
          model={model}
          bookTitle={title}
          onClose={() => setOpen(false)}
        />
      )}
    </div>
  );
}
