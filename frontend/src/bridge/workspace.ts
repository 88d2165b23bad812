import { call } from "./call";
import { addDefaults } from "./recordDefaults";
import { dropUnsaved } from "./drafts";
import { listen } from "./events";
import type {
  Account,
  Agent,
  Conversation,
  ImportJob,
  Memory,
  Message,
  Organization,
  Project,
  Setting,
  Task,
} from "./records";
import { createStore, useStore } from "./store";
import { refreshTodos } from "./todos";
import { createQueue } from "./queue";

/** Actions of the command `workspace_call`. A view adds its own through declaration merging. */
export interface WorkspaceActions {
  bootstrap: { payload: { short: string }; result: Snapshot };
  /** `trimmed`: without the messages that the model received, the log and the diff, which are large. */
  task: { payload: { id: string; trimmed?: boolean }; result: Task };
  /** The user's data that the agent of a waiting run will get when it starts. */
  toldAtStart: { payload: { id: string }; result: string };
  runsOfConversation: { payload: { id: string }; result: Task[] };
  save: { payload: { kind: SavedKind; value: object }; result: true };
  deleteEntity: { payload: { kind: string; id: string }; result: unknown };
  search: {
    payload: object;
    result: { total: number; items: Conversation[]; related: unknown[]; indexing: boolean; indexFailed: boolean };
  };
  /** `newest`: only this many messages if the chat is much longer. `earlier`: number of messages before those. */
  conversation: {
    payload: { id: string; passOver?: boolean; newest?: number };
    result: { header: Conversation; organization: Organization; messages: Message[]; earlier?: number };
  };
  /** Whether there is a server for feedback and updates. */
  hasMaker: { payload: object; result: boolean };
  hideRun: { payload: { id: string }; result: true };
  previewRevert: { payload: { id: string; undo: boolean }; result: LaterChanges };
  newConversation: {
    payload: { accountId?: string; agentId?: string; projectId?: string; title?: string };
    result: { id: string };
  };
}

/** Later changes by others that would be reverted, too. `authors` are the authors of commits, by file. */
export interface LaterChanges {
  count: number;
  files: string[];
  authors: Record<string, string>;
}

type SavedKind = "accounts" | "projects" | "agents" | "memory" | "settings";

interface Lists {
  accounts: Account[];
  projects: Project[];
  agents: Agent[];
  imports: ImportJob[];
  memory: Memory[];
  settings: Setting[];
}

/** Changes of a list. `whole`: the records replace the page's whole list. */
export interface Changes<Row> {
  records: Row[];
  whole?: boolean;
  removed?: string[];
}

/** Changes since the cursor that the page sent. Lists without changes are missing. */
export interface Snapshot {
  cursor: string;
  /** Records that can't be read. They are in no list. */
  unreadable: string[];
  hasMedia?: boolean;
  accountsForAsking?: string[];
  lists: { [Name in keyof Lists]?: Changes<Lists[Name][number]> } & { tasks?: Changes<Task> };
}

export interface Workspace extends Lists {
  state: "loading" | "ready" | "failed";
  error?: unknown;
  unreadable: string[];
  /** Whether there are photos or videos in a library. */
  hasMedia?: boolean;
  /** Accounts that "Automatic" can choose for an agent that asks before it acts. */
  accountsForAsking?: string[];
  /**
   * Active and waiting runs, the latest ones, and those that a view has requested, the oldest first. Long content is
   * cut off: `useWholeRun()` loads the rest.
   */
  tasks: Record<string, Task>;
  /** Chats whose runs are all in `tasks`. */
  chats: ReadonlySet<string>;
}

export async function workspaceCall<Action extends keyof WorkspaceActions>(
  action: Action,
  payload: WorkspaceActions[Action]["payload"],
): Promise<WorkspaceActions[Action]["result"]> {
  return (await call("workspace_call", { action, payload })) as WorkspaceActions[Action]["result"];
}

const empty: Workspace = {
  state: "loading",
  unreadable: [],
  accounts: [],
  projects: [],
  agents: [],
  imports: [],
  memory: [],
  settings: [],
  tasks: {},
  chats: new Set(),
};

export const workspace = createStore<Workspace>(empty);

let cursor = "";

const byId = <Row extends { id: string }>(rows: readonly Row[]) => new Map(rows.map((row) => [row.id, row]));

function applyChanges<Row extends { id: string }>(rows: Row[], { records, whole, removed = [] }: Changes<Row>): Row[] {
  if (whole) return records;
  const removedIds = new Set(removed);
  const changed = byId(records);
  const kept = rows.filter(({ id }) => !removedIds.has(id));
  return [...new Map([...byId(kept), ...changed]).values()];
}

const compareAge = (left: Task, right: Task) =>
  left.createdAt - right.createdAt || (left.row ?? Infinity) - (right.row ?? Infinity) || 0;

/** Merges changed runs into the known ones. Unchanged records stay the same objects. */
export const withRuns = (tasks: Workspace["tasks"], changes: Changes<Task>): Workspace["tasks"] =>
  Object.fromEntries(
    applyChanges(Object.values(tasks), { ...changes, records: addDefaults("tasks", changes.records) })
      .sort(compareAge)
      .map((task) => [task.id, task]),
  );

export function withSnapshot(
  current: Workspace,
  { unreadable, hasMedia, accountsForAsking, lists: { tasks, ...lists } }: Snapshot,
): Workspace {
  const next: Workspace = { ...current, state: "ready", error: undefined, unreadable, hasMedia };
  // Keep the old array if it is equal, so that views which select it don't render again.
  if (String(accountsForAsking) !== String(current.accountsForAsking)) next.accountsForAsking = accountsForAsking;
  for (const name of Object.keys(lists) as (keyof Lists)[]) {
    const rows: { id: string }[] = current[name];
    const changes = lists[name] as Changes<{ id: string }>;
    addDefaults(name, changes.records);
    Object.assign(next, { [name]: applyChanges(rows, changes) });
  }
  if (tasks) next.tasks = withRuns(current.tasks, tasks);
  if (tasks?.whole) next.chats = new Set();
  return next;
}

/**
 * Adds runs that a view has requested. Known runs are kept, since they are newer: the page receives all changes of
 * them.
 */
const withOlderRuns = (tasks: Workspace["tasks"], records: Task[]) =>
  withRuns(tasks, { records: records.filter(({ id }) => !tasks[id]) });

export async function loadRun(id: string): Promise<void> {
  const task = await workspaceCall("task", { id, trimmed: true });
  workspace.set((current) => ({ ...current, tasks: withOlderRuns(current.tasks, [task]) }));
}

export async function loadRunsOf(chat: string): Promise<void> {
  if (workspace.get().chats.has(chat)) return;
  const runs = await workspaceCall("runsOfConversation", { id: chat });
  workspace.set((current) => ({
    ...current,
    tasks: withOlderRuns(current.tasks, runs),
    chats: new Set([...current.chats, chat]),
  }));
}

let pendingRefresh: Promise<void> | undefined;
let needsRefresh = false;

async function load() {
  do {
    needsRefresh = false;
    try {
      const snapshot = await workspaceCall("bootstrap", { short: cursor });
      cursor = snapshot.cursor;
      workspace.set((current) => withSnapshot(current, snapshot));
    } catch (error) {
      workspace.set((current) => ({ ...current, state: current.state === "ready" ? "ready" : "failed", error }));
    }
  } while (needsRefresh);
}

/** Loads what has changed. Calls made during a request are served together by one more request. */
export function refreshWorkspace(): Promise<void> {
  if (pendingRefresh) needsRefresh = true;
  else pendingRefresh = load().finally(() => (pendingRefresh = undefined));
  return pendingRefresh;
}

export const searchChats = (filter: object) => workspaceCall("search", filter);

/** Saves a record and updates all views. */
export async function saveRecord(kind: SavedKind, value: object): Promise<void> {
  await workspaceCall("save", { kind, value });
  await refreshWorkspace();
}

/**
 * Runs changes of single members one after the other, since records are saved as a whole: each change starts from the
 * result of the last one.
 */
const enqueue = createQueue();

export const changeSetting = (id: string, change: (stored: Setting) => object): Promise<void> =>
  enqueue(async () => {
    await refreshWorkspace();
    const stored = workspace.get().settings.find((row) => row.id === id) ?? { id };
    await saveRecord("settings", { ...stored, ...change(stored) });
  });

export const changeAgent = (id: string, change: (stored: Agent) => Partial<Agent>): Promise<void> =>
  enqueue(async () => {
    await refreshWorkspace();
    const stored = workspace.get().agents.find((agent) => agent.id === id);
    if (stored) await saveRecord("agents", { ...stored, ...change(stored) });
  });

export async function removeRecord(kind: "accounts" | "agents" | "projects", id: string): Promise<void> {
  await workspaceCall("deleteEntity", { kind, id });
  dropUnsaved(`${kind}/${id}`);
  await Promise.all([refreshWorkspace(), refreshTodos()]); // other records no longer refer to it
}

/** Keeps the workspace up to date with the back end. Returns a function that stops this. */
export function syncWorkspace(): () => void {
  void refreshWorkspace();
  const cleanups = [
    // Streamed text and activity reach the views directly (see `watchRuns()`). Records change only with a new status.
    listen("quarn:task-progress", ({ status }) => status && void refreshWorkspace()),
    listen("quarn:schedules-fired", () => void refreshWorkspace()),
    listen("bridge:reconnected", () => void refreshWorkspace()),
  ];
  return () => cleanups.forEach((cleanUp) => cleanUp());
}

export const useWorkspace = <Part>(select: (workspace: Workspace) => Part): Part => useStore(workspace, select);
