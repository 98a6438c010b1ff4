/** This computer, as it introduces itself at a sign-in. */
export interface DeviceInfo {
  readonly fingerprint: string;
  readonly deviceId: string;
  readonly name: string;
  readonly platform: 'win_x64' | 'mac_arm64' | 'mac_x64' | 'unknown';
}

/** The account. The service may send more fields; these are read. */
export interface AccountProfile {
  readonly userId: string;
  readonly nickname: string;
  readonly email?: string;
}

/** What a sign-in gives beside its tokens. */
export interface SignInProfile {
  readonly userId?: string;
  readonly nickname?: string;
  readonly email?: string;
}

/** How credentials are kept: encrypted by the operating system, or only until the process ends. */
export type KeychainBackend = 'os-keychain' | 'memory-only';

export interface SignedIn {
  readonly profile: SignInProfile;
  readonly keychain: KeychainBackend;
}

export type RestoredSession =
  | { readonly authenticated: false }
  /** No profile: the service could not be reached. */
  | { readonly authenticated: true; readonly profile?: AccountProfile; readonly keychain: KeychainBackend };

/** The tokens of a one-time-code sign-in. */
export interface TokenReply {
  readonly accessToken: string;
  readonly refreshToken: string;
  /** Seconds. */
  readonly expiresIn?: number;
}

export interface SignedInDevice {
  readonly id: string;
  readonly name: string;
  readonly platform: string;
  readonly appVersion?: string | null;
  readonly lastSeenAt?: string | null;
  readonly isCurrent: boolean;
  readonly isAgentHost: boolean;
}

export interface DeviceList {
  readonly items: readonly SignedInDevice[];
  readonly activeCount: number;
}

/** An approval key that a device of the account registered (SPKI, Base64). */
export interface RegisteredDeviceKey {
  readonly deviceId: string;
  readonly alg: 'ES256';
  readonly publicKey: string;
}
