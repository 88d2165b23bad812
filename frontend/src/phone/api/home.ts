import type { SimilarPost } from "../../bridge/posts";
import type { ActivityEntry } from "../../bridge/records";
import { createStore, useStore } from "../../bridge/store";
import type { PossibleAccount } from "../../components/rights";
import { notify } from "../../components/Toast";
import { t } from "../../texts/index";
import { pollNow, poll } from "./polling";
import { get, post, readJson } from "./computer";
import { device, writeStorage, storageKey, readStorage } from "./device";
import { UnreachableError } from "./transport";

/** The user's workspace as the computer describes it. Texts in it are Czech, and the page translates them. */

export interface Agent {
  id: string;
  name: string;
  role: string | null;
  avatar: string;
  status: "free" | "waiting" | "busy" | "queued" | "failed";
  projects: { id: string; name: string }[];
}

/**
 * What a waiting run would do, in full. `shown` identifies this version, so that an answer counts only for what the
 * user saw.
 */
export interface RunApproval {
  text: string;
  rights: {
    access?: string | null;
    accessNote?: string | null;
    executionMode?: string | null;
    isolated?: boolean | null;
    mediaPreparation?: unknown;
    workingFolderCanonical?: string | null;
    byProgram: boolean;
  };
  shown: string;
}

interface WaitingRun {
  id: string;
  agentId: string;
  conversationId: string | null;
  /** Title of the run. `approval` has the full request. */
  prompt: string;
  approval: RunApproval;
}

export interface WaitingPost {
  id: string;
  agentId: string | null;
  channel: string | null;
  image: string | null;
  text: string;
  /** A note that the user should read before approving the post. */
  error: string | null;
  similar?: SimilarPost | null;
  approval: {
    text: string | null;
    title: string | null;
    subject: string | null;
    to: string | null;
    placement: "feed" | "story" | null;
    at: number | null;
    exact: boolean | null;
    channelId: string | null;
    media: { name: string; image: string | null }[];
    shown: string;
  };
}

export interface Todo {
  id: string;
  title: string;
  note: string;
  due: string | null;
  status: "open" | "doing" | "done";
  owner: string;
  ownerId: string;
  project: string;
  result: string;
}

export interface Project {
  id: string;
  name: string;
  icon: string | null;
  brief: string;
  agents: string[];
  notes: string[];
  lastAt: number;
}

export interface Result {
  id: string;
  agentId: string;
  conversationId: string | null;
  title: string;
  summary: string;
  image: string | null;
  at: number;
}

/** Current work of an agent, in any of its chats. */
interface RunningWork {
  id: string;
  agentId: string;
  conversationId: string | null;
  status: "running" | "queued";
  prompt: string;
  step: ActivityEntry | null;
  /** Number of permissions it waits for, which the user gives at the computer. */
  asks?: number;
}

interface PastWork {
  id: string;
  agentId: string;
  status: "running" | "waiting" | "done" | "failed";
  text: string;
  at: number;
}

export interface Schedule {
  id: string;
  agentId: string | null;
  name: string;
  times: string[];
  paused: boolean;
  /** Whether it checks something repeatedly. */
  watch: boolean;
  everyMinutes: number | null;
  until: string | null;
}

/** A destination for posts, with everything that can hold them up. */
export interface Channel {
  id: string;
  name: string;
  platform: string;
  enabled: boolean;
  signedOut: boolean;
  /** The user publishes its posts manually, at the computer. */
  byHand: boolean;
  sendTime: string | null;
  dailyLimit: number;
}

export interface PlannedPost {
  id: string;
  agentId: string | null;
  channelId: string;
  channel: string | null;
  status: "approved" | "sending" | "sent" | "failed" | "rejected";
  text: string;
  at: number;
  exact: boolean | null;
  sentAt: number | null;
}

export interface Home {
  me: { name: string };
  connection: { computer: string };
  agents: Agent[];
  approvals: WaitingRun[];
  running: RunningWork[];
  activity: PastWork[];
  posts: WaitingPost[];
  chats: { agentId: string; conversationId: string | null; at: number; preview: string }[];
  results: Result[];
  projects: Project[];
  avatars: { id: string; accent: string }[];
  /** Accounts that can work for a new agent, which asks before it acts. */
  accountsForAsking?: PossibleAccount[];
  limits: { id: string; name: string; limits: unknown[] }[];
  todos: Todo[];
  today: { schedules: Schedule[] };
  promotion: {
    channels: Channel[];
    scheduled: PlannedPost[];
    done: (PlannedPost & { error: string | null })[];
  };
}

interface State {
  home?: Home;
  problem?: unknown;
}

const state = createStore<State>({});

export const useHome = <Part>(select: (state: State) => Part): Part => useStore(state, select);
export const currentHome = () => state.get().home;

export const agentOf = (home: Home | undefined, id: string | null) => home?.agents.find((agent) => agent.id === id);

const computerNameKey = storageKey("tavrel-computer");

export const channelOf = (home: Home | undefined, id: string | null) =>
  home?.promotion.channels.find((channel) => channel.id === id);

/** Returns the computer's name. It is stored, so it is also known while the computer sleeps. */
export const computerName = () => readStorage(computerNameKey) ?? t("The computer", "Počítač");

/** Ids of the questions answered on this phone. Others that disappear were answered at the computer. */
const answered = new Set<string>();

/** Ids of records created on this phone that the computer doesn't list yet. */
const justCreated = new Set<string>();

/** Whether a record was just created, so that `home` doesn't contain it yet. Other missing records are gone. */
export const isJustCreated = (id: string) => justCreated.has(id);

function receiveHome(home: Home) {
  const before = state.get().home;
  for (const { id } of [...home.agents, ...home.projects]) justCreated.delete(id);
  state.set({ home });
  const { computer } = home.connection;
  if (computer !== "Počítač" && readStorage(computerNameKey) !== computer) writeStorage(computerNameKey, computer);
  const waits = new Set([...home.approvals, ...home.posts].map(({ id }) => id));
  const gone = [...(before?.approvals ?? []), ...(before?.posts ?? [])].filter(
    ({ id }) => !waits.has(id) && !answered.has(id),
  );
  for (const { agentId } of gone) {
    const name = agentOf(home, agentId)?.name ?? t("An agent", "Agent");
    notify(t("{0}: already answered", "{0}: už vyřízeno", name));
  }
}

let stopPolling: (() => void) | undefined;

/** Polls the workspace as long as the phone is connected. */
export function pollHome() {
  const restartPolling = () => {
    stopPolling?.();
    stopPolling = undefined;
    if (device.get().token)
      stopPolling = poll<Home>(
        () => "/api/state",
        2000,
        receiveHome,
        (problem) => state.set((now) => ({ ...now, problem })),
      );
    else state.set({});
  };
  device.subscribe(restartPolling);
  restartPolling();
}

async function change<Value>(path: string, body: object, request?: string): Promise<Value> {
  try {
    return await post<Value>(path, body, request);
  } finally {
    pollNow();
  }
}

async function decide(id: string, path: string, body: object) {
  answered.add(id);
  try {
    await change(path, body);
  } catch (problem) {
    if (!(problem instanceof UnreachableError)) answered.delete(id);
    throw problem;
  }
}

export const decideRun = (run: { id: string; approval: RunApproval }, approve: boolean) =>
  decide(run.id, "/api/decide", { taskId: run.id, approve, shown: run.approval.shown });

export const decidePost = (waiting: WaitingPost, approve: boolean) =>
  decide(waiting.id, "/api/post", { postId: waiting.id, approve, shown: waiting.approval.shown });

export const saveTodo = (todo: Partial<Pick<Todo, "id" | "title" | "due" | "status">>, request?: string) =>
  change("/api/todo", todo, request);

export async function cancelRun(taskId: string) {
  try {
    await change("/api/cancel", { taskId });
  } catch (problem) {
    // No error if the run ended just before the request.
    const { running, approvals } = readJson<Home>(await get("/api/state"));
    if ([...running, ...approvals].some(({ id }) => id === taskId)) throw problem;
  }
}

async function create(path: string, what: object, request: string) {
  const created = await change<{ id: string }>(path, what, request);
  justCreated.add(created.id);
  return created;
}

export const createProject = (project: { name: string; description: string }, request: string) =>
  create("/api/project", project, request);

export const createAgent = (
  agent: { name: string; role: string; projectId: string; permission: string; avatar: string },
  request: string,
) => create("/api/agent", agent, request);

/** `request` also becomes the id of the chat. */
export const newChat = (agentId: string, projectId = "", request?: string) =>
  change<{ conversationId: string }>("/api/new-chat", { agentId, projectId }, request);

export const sendMessage = (
  message: { agentId: string; conversationId: string } & ({ text: string; files: string[] } | { again: string }),
  request?: string,
) => change<{ conversationId: string }>("/api/send", message, request);
