/*
 * Answers the routes for the running version, announcements and user feedback. The first group is
 * open to callers who are not signed in, while feedback is tied to the account that sends it. `of`
 * supplies an account's messages to both feedback routes: one looks at the latest to limit the
 * pace, the other cuts pages from the list.
 */
import { randomUUID } from 'node:crypto';
import type { Announcement, ErrorCatalogue, FeedbackItem, LatestRelease } from '../../common/records/app';
import { version } from '../../package.json';
import type { Api } from './api';
import type { Context } from './context';
import type { Row, Table } from './database';
import { fail, invalid } from './refusals';
import { count, text } from './values';

interface Feedback extends Row, FeedbackItem {
  readonly accountId: string;
  readonly contact: string | null;
}

interface Notice extends Row, Announcement {
  readonly platform: string;
}

const PAUSE_MS = 60_000;

/** Releases, announcements and feedback. */
export class Application {
  readonly notices: Table<Notice>;
  private readonly messages: Table<Feedback>;

  constructor(private readonly ctx: Context) {
    this.notices = ctx.db.table('announcements');
    this.messages = ctx.db.table('feedback');
  }

  routes(api: Api): void {
    // The newest release that this computer can have is the one that it runs
    api.open(
      'GET',
      '/api/v1/app/latest',
      (): LatestRelease => ({
        version,
        releaseNotes: '',
        forceUpdate: false,
        downloadUrl: '',
      }),
    );
    api.open('GET', '/api/v1/i18n/errors', (): ErrorCatalogue => ({}));
    // Notices for `all` are shown even when the query names no platform. The platform itself is
    // left out of the answer.
    api.open('GET', '/api/v1/announcements', ({ query }) => ({
      items: this.notices
        .filter((one) => one.platform === 'all' || one.platform === query.platform)
        .map(({ platform: _platform, ...notice }) => notice),
    }));

    api.post('/api/v1/feedback', ({ accountId, body }) => {
      const content = text(body.content).trim() || invalid('请填写反馈内容');
      // Depends on `of` putting the newest message first. A refused message is not stored, so
      // trying again does not lengthen the wait: after 59 seconds it is refused, after 60
      // accepted.
      const last = this.of(accountId)[0];
      if (last && this.ctx.now() - Date.parse(last.createdAt) < PAUSE_MS) {
        fail(429, 'FEEDBACK_TOO_FREQUENT', '一分钟只能提交一次，请稍后再试');
      }
      const id = randomUUID();
      this.messages.put({
        id,
        accountId,
        content,
        contact: text(body.contact) || null,
        status: 'new',
        reply: '',
        createdAt: this.ctx.iso(),
      });
      return { id };
    });
    api.get('/api/v1/feedback/mine', ({ accountId, query }) => {
      const size = Math.max(1, count(query.pageSize, 20, 100));
      // Pages count from 1: page 3 with a size of 20 starts at index 40. A page past the end gives
      // no items but still the full total.
      const from = (Math.max(1, count(query.page, 1)) - 1) * size;
      const all = this.of(accountId);
      const items = all
        .slice(from, from + size)
        .map(({ accountId: _account, contact: _contact, ...item }) => item);
      return { items, total: all.length };
    });
  }

  /** Newest first. */
  private of(accountId: string): Feedback[] {
    return this.messages.filter((one) => one.accountId === accountId).reverse();
  }
}
