import { randomUUID } from 'node:crypto';
import type { ProseSkillReply, SkillImported, SkillItem, SkillReference } from '../../common/records/library';
import type { TaskSkill } from '../../common/records/task';
import type { Api } from './api';
import { BUILTIN_SKILLS, HUMAN_WRITING } from './builtin-skills';
import type { Context } from './context';
import type { Row, Table } from './database';
import { fail, invalid } from './refusals';
import { fields, list, text } from './values';

interface SkillRow extends Row {
  readonly accountId: string;
  readonly skillKey: string;
  readonly name: string;
  readonly description: string;
  readonly body: string;
  readonly references: readonly SkillReference[];
  readonly updatedAt: string;
}

const BODY_MAX = 32 * 1024;

/** Writing methods: those that the service brings along and those that the account imported. */
export class Skills {
  private readonly table: Table<SkillRow>;

  constructor(private readonly ctx: Context) {
    this.table = ctx.db.table('skills');
  }

  of(accountId: string): SkillItem[] {
    const own = this.table
      .filter((one) => one.accountId === accountId)
      .map(({ id, skillKey, name, description, body }) => ({
        id,
        skillKey,
        name,
        description,
        body,
        source: 'imported',
        enabled: true,
      }));
    return [...own, HUMAN_WRITING, ...BUILTIN_SKILLS];
  }

  forTask(accountId: string, ids: readonly string[]): TaskSkill[] {
    return this.of(accountId)
      .filter((one) => ids.includes(one.id))
      .map((one) => ({
        key: one.skillKey,
        name: one.name,
        description: one.description ?? '',
        body: one.body ?? '',
      }));
  }

  routes(api: Api): void {
    api.get('/api/v1/skills', ({ accountId }) => ({ items: this.of(accountId) }));

    api.post('/api/v1/skills', ({ accountId, body }): SkillImported => {
      const skillKey = text(body.skillKey).trim();
      const content = text(body.body).trim();
      if (!skillKey || !content) invalid('技能缺少名称或正文');
      if (Buffer.byteLength(content) > BODY_MAX) fail(413, 'SKILL_TOO_LARGE', '技能正文超过 32 KB');
      const known = this.table.find((one) => one.accountId === accountId && one.skillKey === skillKey);
      this.table.put({
        id: known?.id ?? randomUUID(),
        accountId,
        skillKey,
        name: text(body.name) || skillKey,
        description: text(body.description),
        body: content,
        references: list(body.references)
          .map(fields)
          .map((one) => ({ path: text(one.path), content: text(one.content) })),
        updatedAt: this.ctx.iso(),
      });
      return { skillKey, updated: known !== undefined };
    });

    api.get('/api/v1/writing/prose-skill', ({ accountId, query }): ProseSkillReply => {
      const stage = query.stage === 'revise' ? 'revise' : 'write';
      const profile = query.workspaceId ? this.ctx.books.profile(accountId, query.workspaceId) : undefined;
      const chosen = profile?.settings.proseSkill ?? HUMAN_WRITING.skillKey;
      if (chosen === 'off') return { enabled: false, stage, skillKey: null, reason: 'OFF' };
      const skill = this.of(accountId).find((one) => one.skillKey === chosen);
      if (!skill) return { enabled: false, stage, skillKey: chosen, reason: 'MISSING' };
      const builtin = skill === HUMAN_WRITING;
      return {
        enabled: true,
        skillKey: skill.skillKey,
        name: skill.name,
        version: builtin ? '1.1.0' : '1',
        source: builtin ? 'builtin' : 'user',
        stage,
        usage: stage === 'write' ? '写正文时遵守下面的文笔要求' : '修改正文时按下面的文笔要求逐条核对',
        text: skill.body ?? '',
        checker: builtin ? 'human-writing@1.1.0' : null,
      };
    });
  }
}
