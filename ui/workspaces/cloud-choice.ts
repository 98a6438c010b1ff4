import { useCallback, useEffect, useRef, useState } from 'react';
import type { CloudStoragePolicy, StorageMode } from '../../common/records/workspace';
import { useReadAgain } from '../state/back-online';
import { latest } from '../state/latest';
import { BACKGROUND, invoke } from '../state/request';

export interface CloudStorageState {
  readonly storageMode: StorageMode;
  setStorageMode(mode: StorageMode): void;
  /** The user agrees to the terms that are shown. */
  readonly consent: boolean;
  setConsent(consent: boolean): void;
  readonly policy: CloudStoragePolicy | null;
  /** Why there is no policy; empty when nothing failed. */
  readonly error: string;
  /** Reads the terms again, which have to be agreed to anew. */
  reload(): Promise<void>;
  /** A space can be created with this choice. */
  readonly ready: boolean;
  readonly consentVersion: string | undefined;
}

/** Where a new space keeps its files; the cloud's terms are read as soon as it is `enabled`. */
export function useCloudStorageChoice(enabled = true): CloudStorageState {
  const [storageMode, setStorageMode] = useState<StorageMode>('local');
  const [consent, setConsent] = useState(false);
  const [policy, setPolicy] = useState<CloudStoragePolicy | null>(null);
  const [error, setError] = useState('');
  const ask = useRef(latest());

  const reload = useCallback(async () => {
    const isCurrent = ask.current();
    setConsent(false);
    try {
      const read = await invoke('cloud:policy', undefined, BACKGROUND);
      if (!isCurrent()) return;
      setPolicy(read);
      setError('');
    } catch {
      if (!isCurrent()) return;
      setPolicy(null);
      setError('暂时读不到云空间条款，请稍后重试');
    }
  }, []);
  useEffect(() => {
    if (enabled) void reload();
  }, [enabled, reload]);
  useReadAgain(error !== '', reload);

  const isCloud = storageMode === 'cloud';
  return {
    storageMode,
    setStorageMode,
    consent,
    setConsent,
    policy,
    error,
    reload,
    ready: !isCloud || Boolean(policy?.createEnabled && consent),
    consentVersion: isCloud && consent ? policy?.consentVersion : undefined,
  };
}

const MB = 1_048_576;
const inMb = (bytes: number, digits: number) => (bytes / MB).toFixed(digits);

/** What a cloud space takes, and how much of the account's room is used. */
export function policyText(policy: CloudStoragePolicy): string {
  const { usedBytes, capacityBytes, fileTypes, fileMaxBytes, bookCoverMaxBytes } = policy;
  const capacity = capacityBytes < 0 ? '不限' : `${inMb(capacityBytes, 0)} MB`;
  const types = fileTypes.map((ext) => `.${ext}`).join('、');
  return [
    `账号云空间已用 ${inMb(usedBytes, 1)} MB / ${capacity}。`,
    `支持 ${types}，单个文本文件最多 ${inMb(fileMaxBytes, 1)} MB。`,
    bookCoverMaxBytes ? `书籍封面最多 ${inMb(bookCoverMaxBytes, 0)} MB。` : '',
  ].join('');
}
