import type { BookProfileDto, BookProfileInput } from '../../common/records/book-profile';
import type { BookProfile } from '../book/book-profile';

export const MAX_REFERENCES = 6;

export interface ReferenceAction {
  readonly id: string;
  readonly add: boolean;
}

export interface ReferenceDeps {
  /** Brings the profiles of this computer and the service in line, or fails. */
  sync(): Promise<void>;
  stored(): BookProfile;
  input(): Required<BookProfileInput>;
  put(input: Required<BookProfileInput>): Promise<BookProfileDto>;
  /** Takes the service's copy. */
  apply(dto: BookProfileDto): void;
  /** Writes only the choice, as a change of this computer. */
  keep(referenceEntryIds: readonly string[]): void;
  now(): number;
}

const keyOf = (ids: readonly string[] = []) => ids.join('|');

/** Adds a material to a book or takes it away, on the service first. */
export async function saveReference({ id, add }: ReferenceAction, deps: ReferenceDeps): Promise<void> {
  await deps.sync();
  // The sync may have brought what another device chose.
  const { referenceEntryIds: before = [], updatedAt = 0 } = deps.stored();
  const others = before.filter((one) => one !== id);
  const chosen = add ? (before.includes(id) ? before : [...before, id]) : others;
  if (chosen.length > MAX_REFERENCES) {
    throw new Error(`每本书最多选用 ${MAX_REFERENCES} 条素材，请先移除其他素材。`);
  }
  const input = deps.input();
  const item = await deps.put({
    ...input,
    settings: { ...input.settings, referenceEntryIds: chosen },
    updatedAt: Math.max(deps.now(), updatedAt + 1),
  });
  if (keyOf(item.settings?.referenceEntryIds) !== keyOf(chosen)) {
    throw new Error('书籍资料未保存成功，请确认服务已更新后重试。');
  }
  // What the author changed in the book's settings meanwhile is newer than the answer.
  if (JSON.stringify(deps.input()) === JSON.stringify(input)) deps.apply(item);
  else deps.keep(chosen);
}
