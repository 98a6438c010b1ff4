export interface AppVersions {
  readonly app: string;
  /** The desktop shell and the script engine in it. */
  readonly shell: string;
  readonly node: string;
}

export interface LatestRelease {
  readonly version: string;
  readonly releaseNotes: string;
  readonly forceUpdate: boolean;
  readonly downloadUrl: string;
}

export interface Announcement {
  readonly id: string;
  readonly title: string;
  readonly content: string;
  /** "critical", "warning", "info" or another value. */
  readonly level: string;
}

export interface FeedbackItem {
  readonly id: string;
  readonly content: string;
  /** "new", "read", "replied", "closed" or another value. */
  readonly status: string;
  readonly reply?: string | null;
  readonly createdAt: string;
}

/** Code to text, as the service words its errors. */
export type ErrorCatalogue = Readonly<Record<string, string>>;
