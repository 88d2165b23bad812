import type { Similar } from "../../bridge/posts";
import type { ActivityEntry } from "../../bridge/records";
import { createStore, useStore } from "../../bridge/store";
import type { Possible } from "../../parts/asking";
import { notify } from "../../parts/Toast";
import { t } from "../../texts";
import { askAgain, keepAsking } from "./asking";
import { get, post, readJson } from "./computer";
import { device, keep, ownName, read } from "./device";
import { Away } from "./road";

/** What the computer says of the person's workspace. Words in it are Czech: the page says them anew. */

export interface Agent {
  id: string;
  name: string;
  role: string | null;
  avatar: string;
  status: "free" | "waiting" | "busy" | "queued" | "failed";
  projects: { id: string; name: string }[];
}

/** What a run that waits would do, whole, and a mark by which the answer is known to be meant for it. */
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
  /** What it is called; all that was asked stands in `approval`. */
  prompt: string;
  approval: RunApproval;
}

export interface WaitingPost {
  id: string;
  agentId: string | null;
  channel: string | null;
  image: string | null;
  text: string;
  /** What the person should know before they approve it. */
  error: string | null;
  similar?: Similar | null;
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

/** Also what an agent does in another chat than the one that is open. */
interface RunningWork {
  id: string;
  agentId: string;
  conversationId: string | null;
  status: "running" | "queued";
  prompt: string;
  step: ActivityEntry | null;
  /** It waits for a permission, which the person gives at the computer. */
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
  /** It looks again and again. */
  watch: boolean;
  everyMinutes: number | null;
  until: string | null;
}

/** Where posts go, with what holds them up there. */
export interface Channel {
  id: string;
  name: string;
  platform: string;
  enabled: boolean;
  signedOut: boolean;
  /** Its posts are sent by the person, at the computer. */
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
  /** With which a new agent may come to work. */
  accountsForAsking?: Possible[];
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
export const homeNow = () => state.get().home;

export const agentOf = (home: Home | undefined, id: string | null) => home?.agents.find((agent) => agent.id === id);

const nameOfComputer = ownName("tavrel-computer");

export const channelOf = (home: Home | undefined, id: string | null) =>
  home?.promotion.channels.find((channel) => channel.id === id);

/** Known also while it sleeps. */
export const computerName = () => read(nameOfComputer) ?? t("The computer", "Počítač");

/** What this phone has answered. What else goes was answered at the computer. */
const answered = new Set<string>();

/** What this phone has just made, until the computer tells of it. */
const coming = new Set<string>();

/** Whether `home` doesn't name it yet; what it doesn't name else is gone. */
export const isComing = (id: string) => coming.has(id);

function take(home: Home) {
  const before = state.get().home;
  for (const { id } of [...home.agents, ...home.projects]) coming.delete(id);
  state.set({ home });
  const { computer } = home.connection;
  if (computer !== "Počítač" && read(nameOfComputer) !== computer) keep(nameOfComputer, computer);
  const waits = new Set([...home.approvals, ...home.posts].map(({ id }) => id));
  const gone = [...(before?.approvals ?? []), ...(before?.posts ?? [])].filter(
    ({ id }) => !waits.has(id) && !answered.has(id),
  );
  for (const { agentId } of gone) {
    const name = agentOf(home, agentId)?.name ?? t("An agent", "Agent");
    notify(t("{0}: already answered", "{0}: už vyřízeno", name));
  }
}

let end: (() => void) | undefined;

/** Follows the workspace for as long as the phone is connected. */
export function followHome() {
  const follow = () => {
    end?.();
    end = undefined;
    if (device.get().token)
      end = keepAsking<Home>(
        () => "/api/state",
        2000,
        take,
        (problem) => state.set((now) => ({ ...now, problem })),
      );
    else state.set({});
  };
  device.subscribe(follow);
  follow();
}

async function change<Value>(path: string, body: object, request?: string): Promise<Value> {
  try {
    return await post<Value>(path, body, request);
  } finally {
    askAgain();
  }
}

async function decide(id: string, path: string, body: object) {
  answered.add(id);
  try {
    await change(path, body);
  } catch (problem) {
    if (!(problem instanceof Away)) answered.delete(id);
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
    // Who is a moment too late finds the run ended all the same.
    const { running, approvals } = readJson<Home>(await get("/api/state"));
    if ([...running, ...approvals].some(({ id }) => id === taskId)) throw problem;
  }
}

async function create(path: string, what: object, request: string) {
  const made = await change<{ id: string }>(path, what, request);
  coming.add(made.id);
  return made;
}

export const createProject = (project: { name: string; description: string }, request: string) =>
  create("/api/project", project, request);

export const createAgent = (
  agent: { name: string; role: string; projectId: string; permission: string; avatar: string },
  request: string,
) => create("/api/agent", agent, request);

/** `request` names the chat, too. */
export const newChat = (agentId: string, projectId = "", request?: string) =>
  change<{ conversationId: string }>("/api/new-chat", { agentId, projectId }, request);

export const sendMessage = (
  message: { agentId: string; conversationId: string } & ({ text: string; files: string[] } | { again: string }),
  request?: string,
) => change<{ conversationId: string }>("/api/send", message, request);
