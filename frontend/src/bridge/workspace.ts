import { call } from "./call";
import { complete } from "./complete";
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
import { makeQueue } from "./turns";

/** The actions of `workspace_call`. A view adds its own through declaration merging. */
export interface WorkspaceActions {
  bootstrap: { payload: { short: string }; result: Snapshot };
  /** `trimmed`: without the request, the log and the differences, which are heavy. */
  task: { payload: { id: string; trimmed?: boolean }; result: Task };
  /** What the agent of a run that waits is told of the person's records as soon as it begins. */
  toldAtStart: { payload: { id: string }; result: string };
  runsOfConversation: { payload: { id: string }; result: Task[] };
  save: { payload: { kind: SavedKind; value: object }; result: true };
  deleteEntity: { payload: { kind: string; id: string }; result: unknown };
  search: {
    payload: object;
    result: { total: number; items: Conversation[]; related: unknown[]; indexing: boolean; indexFailed: boolean };
  };
  /** `newest`: of a much longer chat only so many messages; `earlier` says how many came before. */
  conversation: {
    payload: { id: string; passOver?: boolean; newest?: number };
    result: { header: Conversation; organization: Organization; messages: Message[]; earlier?: number };
  };
  /** Whether messages and new versions have somewhere to go to and come from. */
  hasMaker: { payload: object; result: boolean };
  hideRun: { payload: { id: string }; result: true };
  previewRevert: { payload: { id: string; undo: boolean }; result: LaterChanges };
  newConversation: {
    payload: { accountId?: string; agentId?: string; projectId?: string; title?: string };
    result: { id: string };
  };
}

/** What others have changed since and would go back, too; `authors` are those of commits, by file. */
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

/** `whole`: the records take the place of all that the page has of the list. */
export interface Changes<Row> {
  records: Row[];
  whole?: boolean;
  removed?: string[];
}

/** What has changed since the cursor that the page sent; a list without changes is missing. */
export interface Snapshot {
  cursor: string;
  /** Records that can't be opened: they are in no list. */
  unreadable: string[];
  hasMedia?: boolean;
  accountsForAsking?: string[];
  lists: { [Name in keyof Lists]?: Changes<Lists[Name][number]> } & { tasks?: Changes<Task> };
}

export interface Workspace extends Lists {
  state: "loading" | "ready" | "failed";
  error?: unknown;
  unreadable: string[];
  /** There are photos or videos in a library. */
  hasMedia?: boolean;
  /** Those to which "Automatic" can lead an agent that asks before it acts. */
  accountsForAsking?: string[];
  /**
   * The runs that go on or wait for the person, the latest, and what a view has asked for; the oldest first. What is
   * long in them is cut: `useWholeRun` has the rest.
   */
  tasks: Record<string, Task>;
  /** The chats whose runs are all among these. */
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

function changed<Row extends { id: string }>(rows: Row[], { records, whole, removed = [] }: Changes<Row>): Row[] {
  if (whole) return records;
  const gone = new Set(removed);
  const fresh = byId(records);
  const kept = rows.filter(({ id }) => !gone.has(id));
  return [...new Map([...byId(kept), ...fresh]).values()];
}

const inOrder = (left: Task, right: Task) =>
  left.createdAt - right.createdAt || (left.row ?? Infinity) - (right.row ?? Infinity) || 0;

/** The known runs with these; records that have not changed stay the same objects. */
export const withRuns = (tasks: Workspace["tasks"], changes: Changes<Task>): Workspace["tasks"] =>
  Object.fromEntries(
    changed(Object.values(tasks), { ...changes, records: complete("tasks", changes.records) })
      .sort(inOrder)
      .map((task) => [task.id, task]),
  );

export function withSnapshot(
  current: Workspace,
  { unreadable, hasMedia, accountsForAsking, lists: { tasks, ...lists } }: Snapshot,
): Workspace {
  const next: Workspace = { ...current, state: "ready", error: undefined, unreadable, hasMedia };
  // Views that select it render again only when it changed.
  if (String(accountsForAsking) !== String(current.accountsForAsking)) next.accountsForAsking = accountsForAsking;
  for (const name of Object.keys(lists) as (keyof Lists)[]) {
    const rows: { id: string }[] = current[name];
    const changes = lists[name] as Changes<{ id: string }>;
    complete(name, changes.records);
    Object.assign(next, { [name]: changed(rows, changes) });
  }
  if (tasks) next.tasks = withRuns(current.tasks, tasks);
  if (tasks?.whole) next.chats = new Set();
  return next;
}

/** Adds runs that a view has asked for. Those that are known are newer: changes of any run come by themselves. */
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

let running: Promise<void> | undefined;
let again = false;

async function load() {
  do {
    again = false;
    try {
      const snapshot = await workspaceCall("bootstrap", { short: cursor });
      cursor = snapshot.cursor;
      workspace.set((current) => withSnapshot(current, snapshot));
    } catch (error) {
      workspace.set((current) => ({ ...current, state: current.state === "ready" ? "ready" : "failed", error }));
    }
  } while (again);
}

/** Fetches what changed. Calls that come while one is under way are answered together by one more. */
export function refreshWorkspace(): Promise<void> {
  if (running) again = true;
  else running = load().finally(() => (running = undefined));
  return running;
}

export const searchChats = (filter: object) => workspaceCall("search", filter);

/** Saves one record and shows it everywhere. */
export async function saveRecord(kind: SavedKind, value: object): Promise<void> {
  await workspaceCall("save", { kind, value });
  await refreshWorkspace();
}

/** For what is saved as a whole though the person changes a part: each press begins with what the last one left. */
const inTurn = makeQueue();

export const changeSetting = (id: string, change: (stored: Setting) => object): Promise<void> =>
  inTurn(async () => {
    await refreshWorkspace();
    const stored = workspace.get().settings.find((row) => row.id === id) ?? { id };
    await saveRecord("settings", { ...stored, ...change(stored) });
  });

export const changeAgent = (id: string, change: (stored: Agent) => Partial<Agent>): Promise<void> =>
  inTurn(async () => {
    await refreshWorkspace();
    const stored = workspace.get().agents.find((agent) => agent.id === id);
    if (stored) await saveRecord("agents", { ...stored, ...change(stored) });
  });

export async function removeRecord(kind: "accounts" | "agents" | "projects", id: string): Promise<void> {
  await workspaceCall("deleteEntity", { kind, id });
  dropUnsaved(`${kind}/${id}`);
  await Promise.all([refreshWorkspace(), refreshTodos()]); // those that named it don't any more
}

/** Keeps the workspace in step with the back end; returns what ends it. */
export function followWorkspace(): () => void {
  void refreshWorkspace();
  const ends = [
    // Growing text and activity reach the views directly (see `listen`); only a new status changes the records.
    listen("quarn:task-progress", ({ status }) => status && void refreshWorkspace()),
    listen("quarn:schedules-fired", () => void refreshWorkspace()),
    listen("bridge:reconnected", () => void refreshWorkspace()),
  ];
  return () => ends.forEach((end) => end());
}

export const useWorkspace = <Part>(select: (workspace: Workspace) => Part): Part => useStore(workspace, select);
