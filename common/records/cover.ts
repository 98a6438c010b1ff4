export interface BookCover {
  /** Empty when there is no cover, or with `unchanged`. */
  readonly dataUrl: string;
  /** The shared cover's version, to be sent with the next save. */
  readonly baseVersion: string;
  readonly versionKnown: boolean;
  readonly unchanged: boolean;
}

/** Empty: the image service's own size. */
export const COVER_SIZES = ['', '1024x1536', '1024x1792', '1024x1024'] as const;
export type CoverSize = (typeof COVER_SIZES)[number];
