import { useCallback, useEffect, useRef, useState } from 'react';
import type { Proposal, ProposalDecision } from '../../common/records/proposal';
import { toast, useApp } from '../state/app-store';
import { useReadAgain } from '../state/back-online';
import { latest } from '../state/latest';
import { BACKGROUND, invoke, on } from '../state/request';
import { notAppliedText, proposalErrorText } from './proposals';

export interface OpenDiff {
  readonly id: string;
  /** Null while it is read. */
  readonly diff: string | null;
  /** The file has changed since: approving can no longer write it. */
  readonly stale: boolean;
}

/** The pending proposals of one file or of one workspace. */
interface ProposalScope {
  readonly nodeId?: string;
  readonly workspaceId?: string;
}

/** A list of pending proposals, the one diff that is open in it, and the decisions under way. */
export function useProposals({ nodeId, workspaceId }: ProposalScope, rejectedText: string) {
  const [proposals, setProposals] = useState<readonly Proposal[]>([]);
  const [loading, setLoading] = useState(false);
  const [failed, setFailed] = useState(false);
  const [open, setOpen] = useState<OpenDiff | null>(null);
  const [busyIds, setBusyIds] = useState<readonly string[]>([]);
  const ask = useRef(latest());

  const load = useCallback(
    async (inSight: boolean) => {
      const isCurrent = ask.current();
      const filter = nodeId ? { nodeId } : workspaceId ? { workspaceId } : null;
      if (inSight && filter) setLoading(true);
      const list = filter
        ? await invoke('proposal:list', { ...filter, state: 'pending' }, BACKGROUND).catch(() => null)
        : [];
      if (!isCurrent()) return;
      setLoading(false);
      setFailed(list === null);
      if (list === null) return;
      setProposals(list);
      setOpen((one) => (one && list.some(({ proposalId }) => proposalId === one.id) ? one : null));
    },
    [nodeId, workspaceId],
  );

  useEffect(() => {
    setProposals([]);
    setOpen(null);
    void load(true);
    const end = on('ws:event', (event) => {
      if (event.t !== 'private.proposal.updated') return;
      if (!nodeId || !event.nodeId || event.nodeId === nodeId) void load(false);
    });
    return () => {
      ask.current();
      end();
    };
  }, [load, nodeId]);
  useReadAgain(failed, () => load(false));

  const toggleDiff = async (id: string) => {
    if (open?.id === id) {
      setOpen(null);
      return;
    }
    setOpen({ id, diff: null, stale: false });
    try {
      const { diff, stale } = await invoke('proposal:diff', { id });
      setOpen((one) => (one?.id === id ? { id, diff, stale } : one));
    } catch (error) {
      setOpen((one) => (one?.id === id ? null : one));
      toast('err', proposalErrorText(error));
    }
  };

  const decide = async (id: string, decision: ProposalDecision) => {
    const { showToast, refreshCurrentView } = useApp.getState();
    setBusyIds((ids) => [...ids, id]);
    try {
      const failure = notAppliedText(await invoke('proposal:decide', { id, decision }));
      if (failure) showToast('err', failure);
      else {
        setProposals((list) => list.filter(({ proposalId }) => proposalId !== id));
        showToast('ok', decision === 'approve' ? '已批准，修改已写入托管电脑上的文件' : rejectedText);
      }
      setOpen((one) => (one?.id === id ? null : one));
      await load(false);
      if (!failure && decision === 'approve') void refreshCurrentView();
    } catch (error) {
      showToast('err', proposalErrorText(error));
    } finally {
      setBusyIds((ids) => ids.filter((one) => one !== id));
    }
  };

  /** Only what was seen can be approved: the signature covers the diff on screen. */
  const isViewed = (id: string) => open?.id === id && open.diff !== null;
  const isBusy = (id: string) => busyIds.includes(id);
  return { proposals, loading, failed, open, isBusy, isViewed, load, toggleDiff, decide };
}
