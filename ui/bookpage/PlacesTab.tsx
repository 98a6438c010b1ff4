import { useState } from 'react';
import { notReadHere } from '../book/files-elsewhere';
import { isLimited, lacksSummaries, WORLD_KINDS } from '../book/resource-gaps';
import type { BookResources } from '../book/resources';
import type { PlaceRow } from '../book/story-tracks';
import { Button } from '../widgets/Button';
import { Dim } from '../widgets/Dim';
import { IconChevronDown, IconChevronRight } from '../widgets/icons';
import { MarkdownView } from '../widgets/MarkdownView';
import { routeText } from './character-texts';
import styles from './PlacesTab.module.css';
import { PlanningDocuments } from './PlanningDocuments';
import { NoResources, Section } from './parts';
import parts from './parts.module.css';
import { openChapter, type TabProps } from './tab-context';

const GEOGRAPHY = /地理|地域|地图|疆域|版图/;
const MAX_VISITORS = 6;
const MAX_STOPS = 8;

/** Where the story happens, and who goes where. */
export function PlacesTab({ ctx }: TabProps) {
  const { res, loading } = ctx;
  if (!res) return <NoResources loading={loading} />;
  const travellers = res.tracks.filter(({ route }) => route.length >= 2);
  const geography = res.canon.world.filter(({ title }) => GEOGRAPHY.test(title));
  return (
    <div className={parts.tab}>
      <PlanningDocuments ctx={ctx} steps={['world']} topic="places" />
      <Section title="正文里出现的地点">
        <Dim>以下出现记录从章节结算「人物状态」里的「位置」收集；规划中写到地点并不代表正文已经出现。</Dim>
        {res.places.length > 0 ? <Places ctx={ctx} places={res.places} /> : <Dim>{noPlaces(res)}</Dim>}
      </Section>
      {travellers.length > 0 && (
        <Section title="行动路线">
          <ul className={styles.routes}>
            {travellers.map(({ name, route }) => (
              <li key={name}>
                <b>{name}：</b>
                {route.length > MAX_STOPS && '… → '}
                {routeText(route.slice(-MAX_STOPS))}
              </li>
            ))}
          </ul>
        </Section>
      )}
      {(res.canonReadFailed || isLimited(res, ['character', ...WORLD_KINDS])) && (
        <Dim>部分设定暂时读不到或未全部载入，人物名称和世界观里的地理可能不完整。</Dim>
      )}
      {geography.length > 0 && (
        <Section title="世界观里的地理">
          {geography.map(({ key, title, text }) => (
            <article key={key} className={styles.geography}>
              <h3>{title}</h3>
              <MarkdownView source={text} />
            </article>
          ))}
        </Section>
      )}
    </div>
  );
}

function noPlaces(res: BookResources): string {
  if (!res.filesKnown) return notReadHere(res.workspaceId);
  if (lacksSummaries(res)) return '章节摘要暂时读不全，无法确认地点记录';
  return '还没有记到地点：结算时「人物状态」写了位置，这里就会有';
}

function Places({ ctx, places }: TabProps & { places: readonly PlaceRow[] }) {
  const [openName, setOpenName] = useState<string | null>(null);
  const hasText = new Set(ctx.res?.rows.map(({ ch }) => ch));
  return (
    <table className={parts.table}>
      <thead>
        <tr>
          {['地点', '出现的章', '到过的人'].map((heading) => (
            <th key={heading} scope="col">
              {heading}
            </th>
          ))}
        </tr>
      </thead>
      {places.map(({ name, first, last, chapters, who }) => {
        const isOpen = name === openName;
        const toggle = () => setOpenName(isOpen ? null : name);
        return (
          <tbody key={name}>
            <tr data-once className={styles.place} onClick={toggle}>
              <td>
                <button type="button" aria-expanded={isOpen}>
                  {isOpen ? <IconChevronDown size={14} /> : <IconChevronRight size={14} />}
                  {name}
                </button>
              </td>
              <td>
                第 {first}–{last} 章 · 共 {chapters.length} 章
              </td>
              <td>
                {who.slice(0, MAX_VISITORS).join('、')}
                {who.length > MAX_VISITORS && ` 等 ${who.length} 人`}
              </td>
            </tr>
            {isOpen && (
              <tr>
                <td colSpan={3}>
                  <div className={parts.row}>
                    {chapters
                      .filter((chapter) => hasText.has(chapter))
                      .map((chapter) => (
                        <Button key={chapter} size="sm" onClick={() => openChapter(ctx, chapter)}>
                          第 {chapter} 章
                        </Button>
                      ))}
                  </div>
                </td>
              </tr>
            )}
          </tbody>
        );
      })}
    </table>
  );
}
