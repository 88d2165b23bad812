import { call } from "./call";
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

/** The actions of `workspace_call`. A view adds its own through declaration merging. */
export interface WorkspaceActions {
  bootstrap: { payload: Cursor; result: Snapshot };
  task: { payload: { id: string }; result: Task };
  save: { payload: { kind: SavedKind; value: object }; result: true };
  deleteEntity: { payload: { kind: string; id: string }; result: unknown };
  search: {
    payload: object;
    result: { total: number; items: Conversation[]; related: unknown[]; indexing: boolean; indexFailed: boolean };
  };
  conversation: {
    payload: { id: string };
    result: { header: Conversation; organization: Organization; messages: Message[] };
  };
  hideRun: { payload: { id: string }; result: true };
  newConversation: { payload: { accountId?: string; agentId?: string; projectId?: string }; result: { id: string } };
}

export type SavedKind = "accounts" | "projects" | "agents" | "memory" | "settings";

interface Cursor {
  taskEpoch?: string;
  taskGeneration?: number;
  restDigest?: string;
}

interface Lists {
  accounts: Account[];
  projects: Project[];
  agents: Agent[];
  imports: ImportJob[];
  memory: Memory[];
  settings: Setting[];
}

/** What `bootstrap` answers: lists and task ids are left out when the page already has them. */
export interface Snapshot extends Partial<Lists> {
  restDigest?: string;
  restSame?: boolean;
  tasks: Task[];
  taskIds?: string[];
  taskIdsSame?: boolean;
  taskEpoch: string;
  taskGeneration: number;
  tasksDelta: boolean;
}

export interface Workspace extends Lists {
  state: "loading" | "ready" | "failed";
  error?: unknown;
  /** Oldest first. */
  taskIds: string[];
  tasks: Record<string, Task>;
}

export async function workspaceCall<Action extends keyof WorkspaceActions>(
  action: Action,
  payload: WorkspaceActions[Action]["payload"],
): Promise<WorkspaceActions[Action]["result"]> {
  return (await call("workspace_call", { action, payload })) as WorkspaceActions[Action]["result"];
}

const empty: Workspace = {
  state: "loading",
  accounts: [],
  projects: [],
  agents: [],
  imports: [],
  memory: [],
  settings: [],
  taskIds: [],
  tasks: {},
};

export const workspace = createStore<Workspace>(empty);

let cursor: Cursor = {};

export function withSnapshot(current: Workspace, snapshot: Snapshot): Workspace {
  const lists = snapshot.restSame
    ? {}
    : (({ accounts = [], projects = [], agents = [], imports = [], memory = [], settings = [] }) => ({
        accounts,
        projects,
        agents,
        imports,
        memory,
        settings,
      }))(snapshot);
  const taskIds = snapshot.taskIds ?? current.taskIds;
  const tasksChanged = snapshot.tasks.length > 0 || snapshot.taskIds !== undefined || !snapshot.tasksDelta;
  if (!tasksChanged) return { ...current, ...lists, state: "ready", error: undefined };
  const changed = new Map(snapshot.tasks.map((task) => [task.id, task]));
  const tasks: Record<string, Task> = {};
  for (const id of taskIds) {
    const task = changed.get(id) ?? current.tasks[id];
    if (task) tasks[id] = task;
  }
  return { ...current, ...lists, taskIds, tasks, state: "ready", error: undefined };
}

let running: Promise<void> | undefined;
let again = false;

async function load() {
  do {
    again = false;
    try {
      const snapshot = await workspaceCall("bootstrap", cursor);
      cursor = {
        taskEpoch: snapshot.taskEpoch,
        taskGeneration: snapshot.taskGeneration,
        restDigest: snapshot.restDigest,
      };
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

/** Saves one record and shows it everywhere. */
export async function saveRecord(kind: SavedKind, value: object): Promise<void> {
  await workspaceCall("save", { kind, value });
  await refreshWorkspace();
}

/** Keeps the workspace in step with the back end; returns what ends it. */
export function followWorkspace(): () => void {
  void refreshWorkspace();
  const ends = [
    // Growing text and activity reach the views directly (see `listen`); only a new status changes the records.
    listen("quarn:task-progress", ({ status }) => status && void refreshWorkspace()),
    listen("bridge:reconnected", () => void refreshWorkspace()),
  ];
  return () => ends.forEach((end) => end());
}

export const useWorkspace = <Part>(select: (workspace: Workspace) => Part): Part => useStore(workspace, select);
