/** The computer that hosts a workspace, as the service records it. */
export interface HostInfo {
  readonly isMe?: boolean;
  readonly hostDeviceId?: string | null;
  readonly hostDeviceName?: string | null;
  readonly hostOnline?: boolean;
  readonly bindingEpoch?: number;
}

export interface HostBound {
  readonly bindingEpoch: number;
}

export interface HostStatus {
  readonly workspaceId: string;
  readonly role: 'host' | 'remote' | 'none';
  readonly info: HostInfo | null;
}

/** A device whose approval key this host does not trust, or whose key changed. */
export interface TrustRequest {
  readonly workspaceId: string;
  readonly proposalId: string;
  readonly deviceId: string;
  readonly deviceName: string | null;
  readonly publicKey: string;
  readonly fingerprint: string;
  readonly keyChanged: boolean;
  readonly previousFingerprint: string | null;
}

export interface TrustedDevice {
  readonly deviceId: string;
  readonly fingerprint: string;
  readonly label: string;
  readonly trustedAt: number;
}

export interface TrustList {
  readonly mine: { readonly fingerprint: string; readonly deviceName: string };
  readonly pending: readonly TrustRequest[];
  readonly trusted: readonly TrustedDevice[];
}

export type HostActivity = {
  readonly workspaceId: string;
  readonly verb: string;
  readonly path: string;
} & ({ readonly ok: true } | { readonly ok: false; readonly error: string });
