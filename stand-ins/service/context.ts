import type { Accounts } from './accounts';
import type { Catalogue } from './catalogue';
import type { Database } from './database';
import type { Faults } from './faults';
import type { Hub } from './hub';
import type { Relay } from './relay';
import type { Traffic } from './traffic';
import type { Workspaces } from './workspaces';

/** What the families of the service share. */
export interface Context {
  readonly db: Database;
  readonly faults: Faults;
  readonly accounts: Accounts;
  readonly workspaces: Workspaces;
  readonly catalogue: Catalogue;
  readonly hub: Hub;
  readonly relay: Relay;
  readonly traffic: Traffic;
  readonly accessSeconds: number | undefined;
  now(): number;
  iso(at?: number): string;
}
