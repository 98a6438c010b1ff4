import type { Accounts } from './accounts';
import type { Agents } from './agents';
import type { Annotations } from './annotations';
import type { Application } from './application';
import type { Blobs } from './blobs';
import type { Books } from './books';
import type { Catalogue } from './catalogue';
import type { CloudWriter } from './cloud-writer';
import type { Database } from './database';
import type { Faults } from './faults';
import type { Files } from './files';
import type { Gateway } from './gateway/gateway';
import type { Hub } from './hub';
import type { Knowledge } from './knowledge';
import type { Library } from './library';
import type { Nodes } from './nodes';
import type { Ocr } from './ocr';
import type { Plans } from './plans';
import type { Proposals } from './proposals';
import type { Relay } from './relay';
import type { Skills } from './skills';
import type { Tasks } from './tasks';
import type { Traffic } from './traffic';
import type { Workspaces } from './workspaces';

/** What the families of the service share. */
export interface Context {
  readonly db: Database;
  readonly blobs: Blobs;
  readonly faults: Faults;
  readonly accounts: Accounts;
  readonly workspaces: Workspaces;
  readonly catalogue: Catalogue;
  readonly nodes: Nodes;
  readonly files: Files;
  readonly traffic: Traffic;
  readonly hub: Hub;
  readonly relay: Relay;
  readonly annotations: Annotations;
  readonly tasks: Tasks;
  readonly proposals: Proposals;
  readonly agents: Agents;
  readonly gateway: Gateway;
  readonly skills: Skills;
  readonly knowledge: Knowledge;
  readonly plans: Plans;
  readonly library: Library;
  readonly books: Books;
  readonly ocr: Ocr;
  readonly application: Application;
  readonly cloudWriter: CloudWriter;
  readonly accessSeconds: number | undefined;
  now(): number;
  /** The time, or now, as ISO-8601 text. */
  iso(at?: number): string;
  isClosed(): boolean;
}
