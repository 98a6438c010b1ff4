import type { HostStatus, TrustList } from '../records/host';
import type {
  Proposal,
  ProposalDecided,
  ProposalDecision,
  ProposalDiff,
  ProposalFilter,
} from '../records/proposal';
import type { Ok } from '../records/shared';
import type { ById, InWorkspace, NoArg } from './table';

export interface HostRequests {
  /** Without a workspace: every one whose role this process has learned. */
  'host:status': { arg: InWorkspace; result: HostStatus } | { arg: NoArg; result: readonly HostStatus[] };
  'host:takeover': { arg: InWorkspace; result: Ok };
  'host:trust-list': { arg: NoArg; result: TrustList };
  /** Key and label default to those of the device's pending request. */
  'host:trust': {
    arg: { readonly deviceId: string; readonly publicKey?: string; readonly label?: string };
    result: Ok;
  };
  'host:untrust': { arg: { readonly deviceId: string }; result: Ok };
}

export interface ProposalRequests {
  'proposal:list': { arg: ProposalFilter | undefined; result: readonly Proposal[] };
  /** Must have been answered before the proposal can be approved. */
  'proposal:diff': { arg: ById; result: ProposalDiff };
  'proposal:decide': { arg: ById & { readonly decision: ProposalDecision }; result: ProposalDecided };
}
