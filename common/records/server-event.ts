/** An event of the service's hub, with its name as `t`. The service may send more fields. */
export type ServerEvent =
  | {
      readonly t: 'sync.changed';
      readonly workspaceId: string;
      /** The service answers for the book again. */
      readonly isBack?: true;
    }
  | {
      readonly t: 'annotation.updated';
      readonly workspaceId?: string;
      readonly annotationId: string;
      readonly shortId?: string;
      readonly status?: string;
      readonly nodeId?: string;
    }
  | { readonly t: 'annotation.relocated'; readonly workspaceId?: string; readonly nodeId?: string }
  | {
      readonly t: 'annotation.editing';
      readonly workspaceId?: string;
      readonly annotationId: string;
      readonly editing: boolean;
    }
  | {
      readonly t: 'agent.task.updated';
      readonly workspaceId?: string;
      readonly taskId: string;
      readonly shortId?: string;
      readonly status?: string;
      readonly nodeId?: string;
    }
  | { readonly t: 'agent.runner' }
  | {
      readonly t: 'private.proposal.updated';
      readonly workspaceId?: string;
      readonly proposalId: string;
      readonly state: string;
      readonly nodeId?: string;
    }
  | { readonly t: 'private.host.changed'; readonly workspaceId?: string }
  /** `mine`: the trusted device is this computer. */
  | { readonly t: 'private.device.trusted'; readonly deviceId?: string; readonly mine: boolean };

export type ServerEventName = ServerEvent['t'];

export type HubState = 'idle' | 'connecting' | 'online' | 'offline';
