import { normalizePath } from '../../common/paths';
import type { NodeDto, NodeEntry, TextPage } from '../../common/records/node';
import type { AgentToken } from '../../common/records/task';
import { applyLineEnding, textOfLines } from '../../common/text';
import { platformLineEnding } from '../disk/text-file';

/** An address whose values are encoded, so that an id can never name another resource. */
export function at(parts: TemplateStringsArray, ...values: readonly (string | number)[]): string {
  return String.raw({ raw: parts }, ...values.map(encodeURIComponent));
}

export function toEntry(node: NodeDto): NodeEntry {
  const path = normalizePath(node.path);
  return {
    id: node.id,
    workspaceId: node.workspaceId,
    parentId: node.parentId ?? null,
    type: node.type,
    path: path.ok ? path.value : node.path,
    name: node.name,
    ext: node.ext,
    size: node.size ?? null,
    sha256: node.sha256 ?? null,
    currentRevisionId: node.currentRevisionId ?? null,
    reviewStatus: node.reviewStatus ?? 'draft',
    reviewable: node.reviewable !== false,
    openAnnotationCount: node.openAnnotationCount ?? 0,
    syncState: 'synced',
    updatedAt: node.updatedAt ?? new Date().toISOString(),
  };
}

/** The service does not know this computer's line ending. */
export const ofThisPlatform = (page: TextPage): TextPage => ({
  ...page,
  lineEnding: platformLineEnding() === 'crlf' ? 'crlf' : 'lf',
});

export function joinPages(pages: readonly TextPage[]): string {
  const lines = pages.flatMap((page) => page.lines.map((line) => line.text));
  return applyLineEnding(textOfLines(lines), pages[0]?.lineEnding ?? 'lf');
}

/** The items of a reply, and whether it holds them all; null for a reply without any list. */
export function itemsIn<T>(
  reply: unknown,
): { readonly items: readonly T[]; readonly isWhole: boolean } | null {
  if (Array.isArray(reply)) return { items: reply, isWhole: true };
  const { items, total, hasMore } = (reply ?? {}) as Readonly<Record<string, unknown>>;
  if (!Array.isArray(items)) return null;
  return { items, isWhole: hasMore !== true && !(typeof total === 'number' && total > items.length) };
}

/** Some records carry the token's first characters as `prefix`. */
export function withPrefix<T extends AgentToken>(token: T & { readonly prefix?: string }): T {
  return { ...token, tokenPrefix: token.tokenPrefix || token.prefix || '' };
}
