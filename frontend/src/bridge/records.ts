/**
 * The records of the workspace as the back end sends them. Records carry more members than stand here; a view that
 * reads another one adds it. Times are seconds since 1970 unless a name says otherwise.
 */

import type { MethodName } from "./methods";

type ModelEntry = string | { id: string; name?: string };

export interface Account {
  id: string;
  alias: string;
  method: MethodName;
  provider: string;
  endpoint?: string;
  profile?: "default" | "isolated";
  execution?: "chat" | "project-read";
  /** An agent program by its name, or by the command that starts it. */
  acpAgent?: string;
  /** Its program, where the person named another one than is found. */
  executable?: string | null;
  command?: string;
  args?: string[];
  /** The account whose sign-in it uses. */
  homeAccount?: string;
  status?: string;
  diagnostics?: string | null;
  /** Who is signed in, if the program tells. */
  identityEmail?: string | null;
  models?: ModelEntry[] | null;
  extraModels?: ModelEntry[] | null;
  /** Those that the program on this computer has answered elsewhere. */
  remoteModels?: string[];
  lastSuccess?: number | null;
}

export interface Agent {
  id: string;
  name: string;
  role?: string;
  accountId?: string;
  model?: string;
  effort?: string;
  permission?: "read-only" | "work" | "ask" | "full";
  autoApprove?: boolean;
  /** Works on a copy of the folder; the person decides about the changes. */
  isolated?: boolean;
  personalSetup?: boolean | null;
  historyAccess?: "project" | "all" | "off";
  /** Accounts that go on with its work when its own can't, in this order. */
  fallbackAccounts?: string[];
  allowedCommands?: string[];
  /** Where it may publish to; mailboxes that it reads stand there, too. */
  publishChannels?: string[];
  /** For which it works; the first one is its own. */
  projects?: string[];
  /** Works on posts, photos and videos; unless that is said, whoever publishes anywhere but by mail does. */
  promotionKit?: boolean | null;
  /** Tools that the person has allowed for good. */
  alwaysAllow?: string[];
  testCommand?: string;
  /** Reads its answers, and says what is wrong with them. */
  advisorId?: string;
  /** Whom it takes along when it leads a team. */
  juniors?: string[];
  /** "web", "shell", "edit", "browser", "delegate": those that are switched off. */
  tools?: Record<string, boolean> | null;
  /** Of the person's own plugins those that it may use; null: all. */
  plugins?: string[] | null;
  avatar?: string;
  personality?: string;
  addressAs?: string;
}

export interface Project {
  id: string;
  name: string;
  icon?: string;
  folder?: string;
  instructions?: string;
  /** Where it was imported from; `gizmo` is its id in ChatGPT. */
  source?: { gizmo?: string };
}

export interface Memory {
  id: string;
  text: string;
  projectId?: string;
  generated?: boolean;
}

export interface Setting {
  id: string;
  kind?: string;
  [member: string]: unknown;
}

export interface ImportJob {
  id: string;
  status?: string;
  warnings: string[] | null;
  warningCount?: number;
}

export type TaskStatus =
  | "preparing-attachments"
  | "waiting-approval"
  | "queued"
  | "running"
  | "blocked"
  | "rejected"
  | "completed"
  | "failed"
  | "cancelled"
  | "interrupted";

/** One thing that an agent did: `text` is short, `kind` says what it was. */
export interface ActivityEntry {
  /** "say", "terminal", "web", "file", "read", "agent", "skill", "browser", "tool", "switch", "wait", "retry", "background" */
  kind: string;
  text: string;
  at: number;
  /** The agent has spoken since. */
  over?: boolean;
  /** In the browser that the person sees. */
  browser?: boolean;
  /** Of a command: its id, and the end of what it printed. */
  call?: string;
  printed?: string;
  /** It was refused or went wrong. */
  failed?: boolean;
  /** Of a wait. */
  seconds?: number;
  /** Of a program that asks its service once more. */
  number?: number;
  most?: number;
}

/** Another account or model goes on with the work. */
export interface Switch extends ActivityEntry {
  from: { alias?: string | null; model?: string | null };
  to: { alias?: string | null; model?: string | null };
  reason: "limit" | "sign-in" | "overloaded" | "credits";
}

/** What an account did of a run before it could not go on. */
export interface Attempt {
  said?: string | null;
  next: Switch;
}

export interface PlanStep {
  text: string;
  status: "pending" | "in_progress" | "completed" | string;
}

export interface StoredFile {
  name: string;
  /** Empty where an imported chat only names the file, or holds its text. */
  path: string;
  text?: string;
  kind?: string;
}

/** The tokens of a run; what the agent's program did not report is null. */
export interface Usage {
  inputTokens?: number | null;
  outputTokens?: number | null;
  cacheReadTokens?: number | null;
  totalTokens?: number | null;
  actualModel?: string | null;
}

/** An agent that wrote to another one. */
export interface Sender {
  runId: string;
  agentId: string;
  conversationId: string;
  agentName: string;
}

export interface AskedAgent {
  /** The other agent's run and chat. */
  taskId: string;
  conversationId: string;
  agentId: string;
  agentName: string;
  message: string;
  file?: string | null;
}

export interface Task {
  id: string;
  status: TaskStatus;
  conversationId: string;
  /** The chat that a member of a team works for; its own one stands in no list. */
  originConversation?: string | null;
  accountId: string;
  agentId: string;
  model: string;
  prompt: string;
  /** What the person wrote, when more than that was sent. */
  chatPrompt?: string | null;
  projectId: string | null;
  createdAt: number;
  /** When the agent began, which may be long after the request. */
  startedAt?: number;
  finishedAt?: number | null;
  output: string;
  partialOutput?: string | null;
  error?: string | null;
  /** Why it failed: "signin" when only the account's owner can mend that. */
  failureKind?: "long" | "limit" | "signin" | "busy" | "network" | "other";
  usage: Usage | null;
  activity?: ActivityEntry[] | null;
  /** The last steps of very long work, of which `activity` has the first ones. */
  lateSteps?: ActivityEntry[] | null;
  plan?: PlanStep[] | null;
  attempts?: Attempt[] | null;
  effort?: string | null;
  /** The message after which it goes on, where that is not the last one. */
  branch?: string | null;
  /** Set once its own message stands in the chat. */
  userMessageFor?: string;
  attachments?: StoredFile[] | null;
  /** Files that were chosen for it, but never stored. */
  chosenFiles?: string[];
  generatedImages?: { path: string }[] | null;
  /** The next part of an answer that the agent could not finish in one go. */
  continued?: boolean;
  /** The same request once more, with tools that its agent asked for. */
  switchedForTask?: boolean;
  reviewOf?: string | null;
  /** The team for whose work it is. */
  teamRunId?: string | null;
  teamStage?: "planning" | "worker" | "review" | null;
  /** What has started it by itself. */
  scheduleId?: string | null;
  workflowRunId?: string | null;
  /** Work that the app does for itself, such as a summary of a long chat, or what the person has put away. */
  hidden?: boolean;
  /** Another agent asked for this run, or it brings that agent's answer. */
  askedBy?: Sender | null;
  answeredBy?: Sender | null;
  /** Whom this run's agent asked something. */
  askedAgents?: AskedAgent[];
  /** Why it waits for the person although it was to start by itself. */
  waitsBecause?: string;
  /** What it had to do without. */
  notices?: string[];
  /** What the agent cannot go on without. */
  needsUser?: string;
  savedNotes?: string[];
  plansUpdated?: string[];
  /** Its answer asked for posts. */
  postsTaken?: boolean;
  /** All of them are queued or out already, from an earlier answer. */
  postsKnown?: boolean;
  /** Those that no channel takes. */
  postsLost?: { channel: string; text: string }[];
  todosUpdated?: string[];
  cardProposals?: string[];
  scheduleProposals?: string[];

  executionMode?: "chat" | "project-read" | "work";
  access?: "folder" | "ask" | "full";
  /** Why it may do less than its agent is set to. */
  accessNote?: string;
  workingFolderCanonical?: string | null;
  isolated?: boolean;
  /** It has tools for the photos and videos of its projects. */
  mediaPreparation?: boolean;
  allowedCommands?: string[] | null;
  requestMessages?: { role: string; content: unknown }[];

  /** Files that the run changed. */
  changes?: { status: string; path: string }[] | null;
  changesError?: string | null;
  /** What came of the command that its agent has for that; without `seconds` it did not start. */
  checks?: { command: string; ok: boolean; code?: number | null; output: string; seconds?: number } | null;
  hasDiff?: boolean;
  diff?: string | null;
  checkpoint?: string | null;
  /** Files and folders that the restore point does not hold, the first hundred of each kind. */
  checkpointCoverage?: {
    omitted: { path: string }[];
    omittedCount: number;
    excluded: string[];
    excludedCount: number;
  } | null;
  /** The changes are in a copy of the folder and wait for the person's decision. */
  pendingMerge?: boolean;
  /** Where that copy is. */
  sandbox?: string | null;
  merged?: boolean;
  discarded?: boolean;
  reverted?: boolean;
  revertedFiles?: number;
  revertedNames?: string[];
  /** What was deleted or changed while no restore point held it. */
  beyondUndo?: { status: string; path: string }[];
  /** Files beside its folder that its agent changed, as far as its steps tell. */
  changedOutside?: string[];
  /** Its place among all runs. */
  row?: number;
  /** More than its lists show is left out here: the rest of long texts, `activity`, of many `changes` the last ones. */
  cut?: boolean;
  /** How many things the agent did; `activity` has them. */
  steps?: number;
  changeCount?: number;
}

export interface Organization {
  projectId: string;
  title: string;
  pinned: boolean;
  archived: boolean;
  tags: string[];
  chatChoice?: { accountId?: string; model?: string; effort?: string } | null;
}

export interface Conversation {
  id: string;
  title: string;
  originalTitle?: string | null;
  accountId: string;
  provider: string | null;
  /** Missing in imported chats. */
  agentId?: string;
  timestamp: number | string;
  type: string;
  organization: Organization;
  /** The imported chat that it goes on from, and what that was called then. */
  follows?: { conversationId: string; title?: string };
  /** In a list in the order of use: when it was last asked something. */
  lastUsed?: number;
  /** In a search: the piece in which the words stand. */
  found?: string;
}

export interface Message {
  id: string;
  role: "user" | "assistant" | string;
  text: string;
  timestamp: number;
  metadata: unknown;
}

/** Of records in their order, which decides for those of the same second. */
export const latestFirst = <Row extends { createdAt: number }>(rows: Row[]): Row[] =>
  rows.toReversed().sort((left, right) => right.createdAt - left.createdAt);

/** The back end's own name for a chat that has none yet. */
const unnamed = "New conversation";

/** What a chat is called; nothing while it has no name. */
export const nameOf = ({ title, organization }: Pick<Conversation, "title"> & Partial<Conversation>): string =>
  organization?.title || (title === unnamed ? "" : title);

/** Times of imported records come as seconds, as milliseconds or in words; 0 when there is none. */
export function secondsOf(timestamp: unknown): number {
  if (typeof timestamp === "number") return timestamp > 1e11 ? timestamp / 1000 : timestamp;
  return (typeof timestamp === "string" && Date.parse(timestamp) / 1000) || 0;
}
