import { create } from 'zustand';

type RoundPhase = 'sending' | 'busy' | 'waiting' | 'done' | 'failed' | 'cancelled';

/** The latest piece of work that the assistant was given for one book's blueprint. */
export interface BlueprintRound {
  readonly task: string;
  readonly resultPath: string;
  readonly phase: RoundPhase;
  /** Why it waits, failed or stopped, or what is being saved. */
  readonly message: string;
  /** Names of the writing methods that came along. */
  readonly skills: readonly string[];
  /** What the assistant wrote, when it cannot be used: shown again whenever its screen is opened. */
  readonly raw?: string;
  /** In ms; 0 for a round that never began. */
  readonly startedAt: number;
}

interface Rounds {
  /** By workspace. */
  readonly rounds: Readonly<Record<string, BlueprintRound>>;
  /** The chat in which a book's blueprint is made. */
  readonly chats: Readonly<Record<string, string>>;
  patch(workspaceId: string, patch: Partial<BlueprintRound>): void;
  setChat(workspaceId: string, chatId: string | null): void;
}

const NONE: BlueprintRound = {
  task: '',
  resultPath: '',
  phase: 'done',
  message: '',
  skills: [],
  startedAt: 0,
};

export const useBlueprintRound = create<Rounds>()((set) => ({
  rounds: {},
  chats: {},
  patch: (workspaceId, patch) =>
    set(({ rounds }) => ({
      rounds: { ...rounds, [workspaceId]: { ...(rounds[workspaceId] ?? NONE), ...patch } },
    })),
  setChat: (workspaceId, chatId) =>
    set(({ chats: { [workspaceId]: _, ...chats } }) => ({
      chats: chatId === null ? chats : { ...chats, [workspaceId]: chatId },
    })),
}));

/** The book's latest round, when it was for one of these and its result could not be used. */
export function refusedRound(workspaceId: string, tasks: readonly string[]): BlueprintRound | null {
  const round = useBlueprintRound.getState().rounds[workspaceId];
  return round?.phase === 'failed' && tasks.includes(round.task) ? round : null;
}

export const isInRound = (round: BlueprintRound | undefined): boolean =>
  round?.phase === 'sending' || round?.phase === 'busy' || round?.phase === 'waiting';
