/** Amounts named `Cny` are points, as the service shows them. */
export interface UsageToday {
  readonly costCny: number;
  readonly limitCny: number;
  readonly remainingCny: number;
  readonly unlimited: boolean;
  readonly tokensIn?: number;
  readonly tokensOut?: number;
  readonly cacheRead?: number;
  readonly resetAtUtc?: string;
}

export interface UsageDay {
  /** Year-month-day. */
  readonly periodDate: string;
  readonly costCny: number;
  readonly calls: number;
  readonly tokensIn: number;
  readonly tokensOut: number;
}

export interface UsageLifetime {
  readonly totalCalls: number;
  readonly totalCostCny: number;
  readonly totalChargedBytes: number;
  readonly gatewayTrafficBytes: number;
}

export interface TrafficWindow {
  /** Minutes since midnight. */
  readonly startMinute: number;
  readonly endMinute: number;
  readonly multiplierX100: number;
}

export interface TrafficToday {
  readonly chargedBytes: number;
  readonly rawBytes: number;
  readonly limitBytes: number;
  readonly unlimited: boolean;
  readonly currentMultiplierX100: number;
  readonly windows: readonly TrafficWindow[];
  readonly peakTimezone: string;
  readonly resetAtUtc: string;
}

export interface TrafficDay {
  readonly periodDate: string;
  readonly chargedBytes: number;
  readonly rawBytes: number;
}
