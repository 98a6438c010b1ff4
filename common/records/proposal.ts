/** An assistant's pending change to a file. */
export interface Proposal {
  readonly proposalId: string;
  readonly shortId: string;
  readonly workspaceId: string;
  readonly nodeId?: string | null;
  readonly annotationId?: string | null;
  readonly path: string;
  readonly summary: string;
  readonly addedLines: number;
  readonly removedLines: number;
  readonly state: string;
  readonly createdAt: string;
  /** SHA-256 of the content that the proposal was made against. */
  readonly baseVersion: string;
  /** SHA-256 of the proposed content. */
  readonly targetSha256?: string | null;
}

export interface ProposalFilter {
  readonly workspaceId?: string;
  readonly nodeId?: string;
  readonly annotationId?: string;
  readonly state?: string;
}

export interface ProposalDiff {
  readonly proposalId: string;
  readonly diff: string;
  readonly state: string;
  /** The file changed since the proposal was made. */
  readonly stale: boolean;
  readonly chargedBytes: number;
}

export type ProposalDecision = 'approve' | 'reject';

export interface SignedDecision {
  readonly decision: ProposalDecision;
  readonly decidedAt: string;
  readonly signature: string;
  readonly diffSha256: string;
}

export interface ProposalDecided {
  readonly state?: string;
  /** Why the change was not applied. */
  readonly errorCode?: string | null;
}
