import type { Api } from './api';
import type { Context } from './context';
import type { Row, Table } from './database';
import { text } from './values';

interface Day extends Row {
  readonly accountId: string;
  readonly periodDate: string;
  readonly relayBytes: number;
  readonly gatewayBytes: number;
}

/** Counts what the service carries between devices. */
export class Traffic {
  private readonly days: Table<Day>;

  constructor(private readonly ctx: Context) {
    this.days = ctx.db.table('traffic');
  }

  add(accountId: string, relayBytes: number, gatewayBytes = 0): void {
    if (relayBytes + gatewayBytes === 0) return;
    const day = this.day(accountId, this.ctx.iso().slice(0, 10));
    this.days.put({
      ...day,
      relayBytes: day.relayBytes + relayBytes,
      gatewayBytes: day.gatewayBytes + gatewayBytes,
    });
  }

  lifetime(accountId: string): { totalChargedBytes: number; gatewayTrafficBytes: number } {
    const days = this.days.filter((one) => one.accountId === accountId);
    const gatewayTrafficBytes = days.reduce((sum, one) => sum + one.gatewayBytes, 0);
    return {
      totalChargedBytes: days.reduce((sum, one) => sum + one.relayBytes, gatewayTrafficBytes),
      gatewayTrafficBytes,
    };
  }

  routes(api: Api): void {
    api.get('/api/v1/traffic/today', ({ accountId }) => {
      const day = this.day(accountId, this.ctx.iso().slice(0, 10));
      const bytes = day.relayBytes + day.gatewayBytes;
      return {
        chargedBytes: bytes,
        rawBytes: bytes,
        limitBytes: 0,
        unlimited: true,
        currentMultiplierX100: 100,
        windows: [],
        peakTimezone: 'UTC',
        resetAtUtc: nextMidnight(this.ctx.now()),
      };
    });
    api.get('/api/v1/traffic/daily', ({ accountId, query }) =>
      this.days
        .filter((one) => one.accountId === accountId && inRange(one.periodDate, query.from, query.to))
        .sort((one, other) => (one.periodDate < other.periodDate ? -1 : 1))
        .map((one) => {
          const bytes = one.relayBytes + one.gatewayBytes;
          return { periodDate: one.periodDate, chargedBytes: bytes, rawBytes: bytes };
        }),
    );
  }

  private day(accountId: string, periodDate: string): Day {
    const id = `${accountId}:${periodDate}`;
    return this.days.get(id) ?? { id, accountId, periodDate, relayBytes: 0, gatewayBytes: 0 };
  }
}

export function inRange(day: string, from: unknown, to: unknown): boolean {
  return (!text(from) || day >= text(from)) && (!text(to) || day <= text(to));
}

export function nextMidnight(now: number): string {
  return new Date((Math.floor(now / 86_400_000) + 1) * 86_400_000).toISOString();
}
