import { randomUUID } from 'node:crypto';
import type { OcrCategory, OcrText, OcrTextDetail, OcrTextPage, OcrUsage } from '../../common/records/ocr';
import type { Api } from './api';
import type { Context } from './context';
import type { Row, Table } from './database';
import { invalid, notFound } from './refusals';
import { count, text } from './values';

interface TextRow extends Row, Omit<OcrText, 'charCount' | 'usageCount'> {
  readonly accountId: string;
  readonly usages: readonly OcrUsage[];
}

/** The archive of recognised texts. Pictures never come here. */
export class Ocr {
  private readonly table: Table<TextRow>;

  constructor(private readonly ctx: Context) {
    this.table = ctx.db.table('ocr-texts');
  }

  routes(api: Api): void {
    const of = (accountId: string) => this.table.filter((row) => row.accountId === accountId);
    const own = (accountId: string, id: string): TextRow => {
      const row = this.table.get(id);
      return row?.accountId === accountId ? row : notFound('识别文本');
    };

    api.get('/api/v1/ocr/texts', ({ accountId, query }): OcrTextPage => {
      const wanted = text(query.q).toLowerCase();
      const rows = of(accountId)
        .filter((row) => query.category === undefined || row.category === query.category)
        .filter((row) => `${row.sourceName}\n${row.textContent}`.toLowerCase().includes(wanted))
        .reverse();
      const size = Math.max(1, count(query.pageSize, 20, 200));
      const from = (Math.max(1, count(query.page, 1)) - 1) * size;
      return { items: rows.slice(from, from + size).map(dto), total: rows.length };
    });
    api.get('/api/v1/ocr/texts/categories', ({ accountId }) => {
      const counts = new Map<string, number>();
      for (const { category } of of(accountId)) counts.set(category, (counts.get(category) ?? 0) + 1);
      return { items: [...counts].map(([category, amount]): OcrCategory => ({ category, count: amount })) };
    });
    api.get('/api/v1/ocr/texts/:id', ({ accountId, params }): OcrTextDetail => {
      const row = own(accountId, params.id!);
      return { text: dto(row), usages: row.usages };
    });
    api.put('/api/v1/ocr/texts/:id', ({ accountId, params, body }) => {
      const row = own(accountId, params.id!);
      const pick = (name: 'textContent' | 'sourceName' | 'category') =>
        typeof body[name] === 'string' ? text(body[name]) : row[name];
      const patch = {
        textContent: pick('textContent'),
        sourceName: pick('sourceName'),
        category: pick('category'),
      };
      return { text: dto(this.table.put({ ...row, ...patch })) };
    });
    api.post('/api/v1/ocr/client-results', ({ accountId, body }) => {
      const textContent = text(body.textContent).trim() || invalid('识别结果是空的');
      const row = this.table.put({
        id: randomUUID(),
        accountId,
        sourceName: text(body.sourceFileName) || '未命名图片',
        textContent,
        engine: engineOf(text(body.modelManifest)),
        category: '',
        pageCount: 1,
        createdAt: this.ctx.iso(),
        usages: [],
      });
      return { taskId: row.id };
    });
    api.post('/api/v1/ocr/texts/:id/use', ({ accountId, params, body }) => {
      const row = own(accountId, params.id!);
      const usage = { id: randomUUID(), path: text(body.path), usedAt: this.ctx.iso() };
      return { usageCount: this.table.put({ ...row, usages: [usage, ...row.usages] }).usages.length };
    });
    api.delete('/api/v1/ocr/texts/:id', ({ accountId, params }) => {
      this.table.delete(own(accountId, params.id!).id);
      return { ok: true };
    });
  }
}

function dto({ accountId: _account, usages, ...row }: TextRow): OcrText {
  return { ...row, charCount: row.textContent.length, usageCount: usages.length };
}

function engineOf(manifest: string): string {
  try {
    return text((JSON.parse(manifest) as { engine?: unknown }).engine);
  } catch {
    return '';
  }
}
