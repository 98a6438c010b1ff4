/*
 * Keeps three kinds of records about a book and serves them over the API: its profile, its hooks
 * and its radar settings. Profiles and radar settings are stored under the workspace id, so a
 * workspace has at most one of each, while hooks have ids of their own. Routes check that the
 * account owns the workspace or hook before they touch a row, and strip storage fields before
 * answering. `runDueScans` works outside the routes: it reads the stored radar settings and turns
 * each due one into an annotation and a task.
 */
import { randomUUID } from 'node:crypto';
import { JOB_VERSION, markerText } from '../../common/jobs/marker';
import type { BookProfileDto, BookProfileSettings } from '../../common/records/book-profile';
import type { HookDto, HookKind, HookStatus } from '../../common/records/hooks';
import type { RadarAutoScan, RadarWishes } from '../../common/records/library';
import type { Api } from './api';
import type { Context } from './context';
import type { Row, Table } from './database';
import { invalid, notFound } from './refusals';
import { type Fields, fields, numberOr, text, texts } from './values';

interface ProfileRow extends Row, BookProfileDto {}

interface HookRow extends Row, HookDto {
  readonly accountId: string;
}

/**
 * The `id` is the workspace id. The account is stored too because `runDueScans` has no caller to
 * take it from.
 */
interface RadarRow extends Row, RadarAutoScan {
  readonly accountId: string;
}

const KINDS: readonly HookKind[] = ['plot', 'mystery', 'promise', 'threat', 'relation', 'item'];
const STATUSES: readonly HookStatus[] = ['planned', 'planted', 'resolved', 'abandoned'];
const TEXT_FIELDS = ['title', 'detail', 'plantedPath', 'resolvedPath', 'notes', 'readerQuestion'] as const;
const NUMBER_FIELDS = [
  'plantedChapter',
  'dueChapter',
  'resolvedChapter',
  'lastAdvancedChapter',
  'priority',
] as const;

/** What the service keeps for each book: its profile, its foreshadowing ledger and its automatic radar scans. */
export class Books {
  private readonly profiles: Table<ProfileRow>;
  private readonly hooks: Table<HookRow>;
  private readonly radars: Table<RadarRow>;

  constructor(private readonly ctx: Context) {
    this.profiles = ctx.db.table('book-profiles');
    this.hooks = ctx.db.table('hooks');
    this.radars = ctx.db.table('radar-scans');
  }

  profile(accountId: string, workspaceId: string): BookProfileDto | undefined {
    this.ctx.workspaces.own(accountId, workspaceId);
    return this.profiles.get(workspaceId);
  }

  /** Gives every book whose scan is due to the assistant of the computer that hosts it. */
  runDueScans(): void {
    const now = this.ctx.now();
    for (const radar of this.radars.filter((one) => one.enabled)) {
      // A radar that has never run counts from 1970 and is therefore due at once.
      const last = radar.lastScanAt ? Date.parse(radar.lastScanAt) : 0;
      const workspace = this.ctx.workspaces.table.get(radar.id);
      // A scan is attached to a file, as every task is
      const file = this.ctx.catalogue.list(radar.id).find((node) => node.type === 'file');
      // With a cadence of 24, a scan is due once 86,400,000 ms have passed. A radar skipped for
      // lack of a host or a file keeps its old `lastScanAt`, so the next run tries it again.
      if (now - last < radar.cadenceHours * 3600_000 || !workspace?.host || !file) continue;
      const job = { v: JOB_VERSION, kind: 'radar', input: radar.input ?? {} };
      const body = `自动选题雷达\n\n${markerText('job', job)}`;
      const row = this.ctx.annotations.create(radar.accountId, { fileId: file.id, body }, 'agent');
      this.ctx.tasks.dispatch(row, { executor: 'desktop' });
      // The time is recorded only after the dispatch; without it, every run would start the same
      // scan again.
      this.radars.put({ ...radar, lastScanAt: this.ctx.iso() });
    }
  }

  routes(api: Api): void {
    // Workspaces without a stored profile are left out rather than given an empty one.
    api.get('/api/v1/book-profiles', ({ accountId }) => ({
      items: this.ctx.workspaces
        .of(accountId)
        .map(({ id }) => this.profiles.get(id))
        .filter((row) => row !== undefined)
        .map(profileDto),
    }));
    api.put('/api/v1/book-profiles/:id', ({ accountId, params, body }) => {
      const { id } = this.ctx.workspaces.own(accountId, params.id!);
      const before = this.profiles.get(id);
      // The sender's own time decides which version wins. If 200 is stored and 100 arrives, the
      // stored profile is returned unchanged; an equal time replaces it. The whole row is
      // replaced, so a field missing from the body does not keep its old value.
      const updatedAt = numberOr(body.updatedAt, this.ctx.now());
      // Two computers may send one after the other what they changed in another order
      if (before && before.updatedAt > updatedAt) return { item: profileDto(before) };
      const row = this.profiles.put({
        id,
        workspaceId: id,
        title: text(body.title),
        genre: text(body.genre),
        targetChapters: numberOr(body.targetChapters, null),
        isBook: typeof body.isBook === 'boolean' ? body.isBook : null,
        settings: fields(body.settings) as BookProfileSettings,
        updatedAt,
      });
      return { item: profileDto(row) };
    });

    // A hook of another account gets the same answer as one that does not exist.
    const own = (accountId: string, id: string): HookRow => {
      const hook = this.hooks.get(id);
      return hook?.accountId === accountId ? hook : notFound('伏笔');
    };
    // Later spreads win: the stored hook, then the accepted body fields, then `patch`.
    // `hookFields` does not let `status` through, so after creation a status changes only by way
    // of `patch`.
    const change = (hook: HookRow, body: Fields, patch: Partial<HookRow> = {}) =>
      hookDto(this.hooks.put({ ...hook, ...hookFields(body), ...patch, updatedAt: this.ctx.iso() }));

    api.get('/api/v1/hooks', ({ accountId, query }) => {
      const { id } = this.ctx.workspaces.own(accountId, text(query.workspaceId));
      return {
        items: this.hooks
          .filter((hook) => hook.workspaceId === id && (!query.status || hook.status === query.status))
          .map(hookDto),
      };
    });
    api.post('/api/v1/hooks', ({ accountId, body }) => {
      const workspace = this.ctx.workspaces.own(accountId, text(body.workspaceId));
      const title = text(body.title).trim() || invalid('请填写伏笔名称');
      // An unknown or missing status becomes `planted`.
      const status = STATUSES.find((one) => one === body.status) ?? 'planted';
      // The trimmed title is given twice because `hookFields` would otherwise put the untrimmed
      // one from the body over it.
      return change(
        { id: randomUUID(), accountId, workspaceId: workspace.id, title, status },
        { ...body, title },
      );
    });
    api.patch('/api/v1/hooks/:id', ({ accountId, params, body }) => change(own(accountId, params.id!), body));
    api.post('/api/v1/hooks/:id/plant', ({ accountId, params, body }) => {
      const hook = own(accountId, params.id!);
      // Only a planned hook can be planted. For any other status the hook comes back as it is and
      // the body is ignored.
      return hook.status === 'planned' ? change(hook, body, { status: 'planted' }) : hookDto(hook);
    });
    api.post('/api/v1/hooks/:id/resolve', ({ accountId, params, body }) =>
      change(own(accountId, params.id!), body, { status: 'resolved' }),
    );
    api.post('/api/v1/hooks/:id/abandon', ({ accountId, params, body }) => {
      const hook = own(accountId, params.id!);
      // The reason is added below the existing notes: `A` with the reason `B` becomes `A`, a line
      // break and `放弃：B`. An empty part is dropped, so no blank line appears.
      const notes = [hook.notes, text(body.reason) && `放弃：${text(body.reason)}`]
        .filter(Boolean)
        .join('\n');
      return change(hook, {}, { status: 'abandoned', notes });
    });
    // Clears where the hook was resolved, since it is open again; its notes stay.
    api.post('/api/v1/hooks/:id/reopen', ({ accountId, params }) =>
      change(
        own(accountId, params.id!),
        {},
        { status: 'planted', resolvedChapter: null, resolvedPath: null },
      ),
    );
    api.delete('/api/v1/hooks/:id', ({ accountId, params }) => {
      this.hooks.delete(own(accountId, params.id!).id);
      return { ok: true };
    });

    api.get('/api/v1/radar-auto/:id', ({ accountId, params }) => {
      const { id } = this.ctx.workspaces.own(accountId, params.id!);
      // The defaults are only answered, not stored, so reading creates no row.
      return radarDto(
        this.radars.get(id) ?? { enabled: false, cadenceHours: 24, input: null, lastScanAt: null },
      );
    });
    api.put('/api/v1/radar-auto/:id', ({ accountId, params, body }) => {
      const { id } = this.ctx.workspaces.own(accountId, params.id!);
      const before = this.radars.get(id);
      // Leaving `input` out keeps the stored wishes, while sending it replaces them as a whole.
      const input = body.input === undefined ? before?.input : (fields(body.input) as unknown as RadarWishes);
      // `enabled` must be exactly `true`, and a cadence below one hour is raised to 1. Keeping
      // `lastScanAt` means that a change of settings does not make a recent scan due again.
      return radarDto(
        this.radars.put({
          id,
          accountId,
          enabled: body.enabled === true,
          cadenceHours: Math.max(1, numberOr(body.cadenceHours, 24)),
          input: input ?? null,
          lastScanAt: before?.lastScanAt ?? null,
        }),
      );
    });
  }
}

/** Only the fields that came with the right type. */
function hookFields(body: Fields): Partial<HookDto> {
  // A null does not pass these checks, so sending null leaves the stored value in place instead of
  // clearing it.
  const given = [
    ...TEXT_FIELDS.filter((name) => typeof body[name] === 'string'),
    ...NUMBER_FIELDS.filter((name) => typeof body[name] === 'number'),
  ];
  return {
    ...Object.fromEntries(given.map((name) => [name, body[name]])),
    ...(KINDS.includes(body.kind as HookKind) ? { kind: body.kind as HookKind } : {}),
    ...(Array.isArray(body.entryIds) ? { entryIds: texts(body.entryIds) } : {}),
  };
}

const profileDto = ({ id: _id, ...profile }: ProfileRow): BookProfileDto => profile;
const hookDto = ({ accountId: _account, ...hook }: HookRow): HookDto => hook;
/**
 * Picks fields by name, so the `id` and `accountId` of a stored row stay out of the answer.
 */
const radarDto = ({ enabled, cadenceHours, input, lastScanAt }: RadarAutoScan): RadarAutoScan => ({
  enabled,
  cadenceHours,
  input,
  lastScanAt,
});
