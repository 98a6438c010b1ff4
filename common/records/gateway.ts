import type { ModelPricing } from './provider';

export interface GatewayKey {
  readonly id: string;
  readonly name: string;
  /** The first characters of the key, which itself is shown only once. */
  readonly keyPrefix: string;
  readonly deviceId?: string | null;
  readonly active: boolean;
  readonly createdAt: string;
  readonly lastUsedAt: string | null;
}

export interface GatewayKeyDraft {
  readonly name?: string;
  /** Binds the key to this device and revokes the device's earlier one. */
  readonly forThisDevice?: boolean;
}

export interface IssuedGatewayKey extends Partial<GatewayKey> {
  readonly key: string;
}

export interface RevokedGatewayKey {
  readonly id?: string;
  readonly deviceId?: string | null;
}

export type GatewayApiFormat = 'chat' | 'anthropic' | 'responses';

export interface GatewayModel {
  readonly id: string;
  readonly displayName: string;
  readonly description?: string | null;
  readonly pricing?: ModelPricing | null;
  readonly imagePricing?: ModelPricing | null;
  readonly apiFormat: GatewayApiFormat;
  /** Such as "tool_use", "image_generation", "image_generation_responses". */
  readonly capabilities: readonly string[];
  readonly available?: boolean;
  readonly isDefault?: boolean;
}

export interface GatewayCatalogue {
  readonly gatewayPath?: string;
  readonly models: readonly GatewayModel[];
}

export interface GatewayUsageDay {
  readonly requests: number;
  readonly costCny: number;
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly requestBytes: number;
  readonly responseBytes: number;
}

export interface GatewayUsage {
  /** Oldest first; the last one is today. */
  readonly days: readonly GatewayUsageDay[];
}
