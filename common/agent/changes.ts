export const TODO_STATUSES = ['pending', 'in_progress', 'completed'] as const;

export type TodoStatus = (typeof TODO_STATUSES)[number];

export interface TodoItem {
  readonly content: string;
  readonly status: TodoStatus;
  /** The wording of the item while it is being done. */
  readonly activeForm?: string;
}

/** What one successful write did to a file. */
export interface ChangeDescription {
  readonly op: 'create' | 'edit';
  readonly additions: number;
  readonly deletions: number;
  readonly diff?: string;
}

/** All writes of a turn to one file, merged. */
export interface ChangeEntry extends ChangeDescription {
  /** Relative to the book folder, with "/" separators. */
  readonly path: string;
}
