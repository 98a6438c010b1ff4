/** One line of `npm run bench`: a ratio against something anyone can run on the same machine. */
export interface Figure {
  readonly name: string;
  readonly ratio: number;
  /** What the ratio should stay under or reach, in words. */
  readonly aim: string;
  /** The two sides as measured, for example "12.4 MB/s against 15.0 MB/s". */
  readonly measured: string;
}
