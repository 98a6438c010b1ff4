import type { PromptLibrary, ShortTrendDigest } from '../../common/records/library';
import { SHORT_CATEGORIES } from '../../common/short-categories';
import type { Api } from './api';
import type { Context } from './context';
import type { Row, Table } from './database';
import { fail } from './refusals';
import { count } from './values';

interface Published extends Row {
  readonly data: unknown;
}

/** Libraries that the service's editors publish. All but the story categories begin empty. */
export class Library {
  private readonly table: Table<Published>;

  constructor(private readonly ctx: Context) {
    this.table = ctx.db.table('published');
  }

  publish(name: string, data: unknown): void {
    this.table.put({ id: name, data });
  }

  /** The text of a published prompt variant. */
  variant(unit: string, id: string): string | null {
    const library = this.table.get('prompt-library')?.data as PromptLibrary | undefined;
    const found = library?.payload.units.find((one) => one.key === unit && one.selectable !== false);
    return found?.variants?.find((one) => one.id === id)?.body ?? null;
  }

  routes(api: Api): void {
    const read = (name: string, first?: unknown) =>
      this.table.get(name)?.data ?? first ?? fail(404, 'NOT_PUBLISHED', '服务端还没有发布这份内容');
    api.get('/api/v1/prompt-library', () => read('prompt-library'));
    api.get('/api/v1/plan-presets', () => read('plan-presets'));
    api.get('/api/v1/story-taxonomy', ({ query: { platform } }) =>
      read(
        `story-taxonomy:${platform}`,
        platform === SHORT_CATEGORIES.platform ? SHORT_CATEGORIES : undefined,
      ),
    );
    api.get('/api/v1/story-trends', ({ query }) => {
      const digests = (this.table.get(`story-trends:${query.platform}`)?.data ?? []) as ShortTrendDigest[];
      const first = this.ctx.iso(this.ctx.now() - count(query.days, 14) * 86_400_000).slice(0, 10);
      return {
        items: digests.filter(({ day }) => day >= first).sort((one, other) => (one.day < other.day ? 1 : -1)),
      };
    });
  }
}
