/**
 * Records of the workspace as the back end sends them. They have more members than are declared here; a view that reads
 * another one adds it. Times are seconds since 1970 unless a name says otherwise.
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
  /** Name of a known agent program. `command` and `args` start any other one. */
  acpAgent?: string;
  /** Path of the account's program, if the user chose another one than Tavrel finds. */
  executable?: string | null;
  command?: string;
  args?: string[];
  /** The account whose sign-in this one uses. */
  homeAccount?: string;
  status?: string;
  diagnostics?: string | null;
  /** Email address of the signed-in user, if the program reports it. */
  identityEmail?: string | null;
  models?: ModelEntry[] | null;
  extraModels?: ModelEntry[] | null;
  /** Models that the program on this computer runs on a remote server. */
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
  /** Works on a copy of the folder. The user decides whether to apply the changes. */
  isolated?: boolean;
  personalSetup?: boolean | null;
  historyAccess?: "project" | "all" | "off";
  /** Accounts that continue its work if its own one can't, in this order. */
  fallbackAccounts?: string[];
  allowedCommands?: string[];
  /** Channels that it can publish to, and mailboxes that it reads. */
  publishChannels?: string[];
  /** Projects that it works for. The first one is the default. */
  projects?: string[];
  /** Works on posts, photos and videos. If not set, this applies to agents that publish to anything but mailboxes. */
  promotionKit?: boolean | null;
  /** Tools that the user has allowed permanently. */
  alwaysAllow?: string[];
  testCommand?: string;
  /** The agent that reviews its answers. */
  advisorId?: string;
  /** Agents that it involves when it leads a team. */
  juniors?: string[];
  /** "web", "shell", "edit", "browser", "delegate": false if switched off. */
  tools?: Record<string, boolean> | null;
  /** The user's own plugins that it can use; null for all of them. */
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
  /** Origin of an imported project. `gizmo` is its id in ChatGPT. */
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

/** A step of an agent: its type in `kind`, and a short description in `text`. */
export interface ActivityEntry {
  /** "say", "terminal", "web", "file", "read", "agent", "skill", "browser", "tool", "switch", "wait", "retry", "background" */
  kind: string;
  text: string;
  at: number;
  /** The agent has written text since. */
  over?: boolean;
  /** Done in the browser that the user sees. */
  browser?: boolean;
  /** For commands: the id of the call, and the end of the output. */
  call?: string;
  printed?: string;
  /** The step was refused or failed. */
  failed?: boolean;
  /** For waits: their length. */
  seconds?: number;
  /** For repeated requests to the program's service: number of the try, and the maximum. */
  number?: number;
  most?: number;
}

/** A change to another account or model during the work. */
export interface AccountSwitch extends ActivityEntry {
  from: { alias?: string | null; model?: string | null };
  to: { alias?: string | null; model?: string | null };
  reason: "limit" | "sign-in" | "overloaded" | "credits";
}

/** An account's part of a run before another one took over. */
export interface Attempt {
  said?: string | null;
  next: AccountSwitch;
}

export interface PlanStep {
  text: string;
  status: "pending" | "in_progress" | "completed" | string;
}

export interface StoredFile {
  name: string;
  /** Empty if an imported chat has only the file's name or its text. */
  path: string;
  text?: string;
  kind?: string;
}

/** Token usage of a run. Values that the agent's program did not report are null. */
export interface Usage {
  inputTokens?: number | null;
  outputTokens?: number | null;
  cacheReadTokens?: number | null;
  totalTokens?: number | null;
  actualModel?: string | null;
}

/** An agent that wrote to another one, with the run and the chat in which it did. */
export interface Sender {
  runId: string;
  agentId: string;
  conversationId: string;
  agentName: string;
}

export interface AskedAgent {
  /** Run and chat of the other agent. */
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
  /** The chat for which a member of a team works. The member's own chat is in no list. */
  originConversation?: string | null;
  accountId: string;
  agentId: string;
  model: string;
  prompt: string;
  /** The user's own text, if the prompt contains more than that. */
  chatPrompt?: string | null;
  projectId: string | null;
  createdAt: number;
  /** When the agent started, which can be long after the request. */
  startedAt?: number;
  finishedAt?: number | null;
  output: string;
  partialOutput?: string | null;
  error?: string | null;
  /** Reason of the failure. "signin": only the account's owner can fix it. */
  failureKind?: "long" | "limit" | "signin" | "busy" | "network" | "other";
  usage: Usage | null;
  activity?: ActivityEntry[] | null;
  /** The last steps of very long work. `activity` has the first ones. */
  lateSteps?: ActivityEntry[] | null;
  plan?: PlanStep[] | null;
  attempts?: Attempt[] | null;
  effort?: string | null;
  /** The message after which it continues, if that is not the last one. */
  branch?: string | null;
  /** Set once the chat contains the run's own message. */
  userMessageFor?: string;
  attachments?: StoredFile[] | null;
  /** Paths of attached files that were never stored. */
  chosenFiles?: string[];
  generatedImages?: { path: string }[] | null;
  /** Continues an answer that the agent could not finish at once. */
  continued?: boolean;
  /** Repeats a request with tools that the agent asked for. */
  switchedForTask?: boolean;
  reviewOf?: string | null;
  /** The team's work that the run is part of. */
  teamRunId?: string | null;
  teamStage?: "planning" | "worker" | "review" | null;
  /** The schedule or workflow run that has started it. */
  scheduleId?: string | null;
  workflowRunId?: string | null;
  /** Internal work, such as the summary of a long chat, or a run that the user has hidden. */
  hidden?: boolean;
  /** Set if another agent requested this run, or if it delivers that agent's answer. */
  askedBy?: Sender | null;
  answeredBy?: Sender | null;
  /** Agents that this run's agent has asked something. */
  askedAgents?: AskedAgent[];
  /** Why it waits for the user although it should start by itself. */
  waitsBecause?: string;
  /** Messages about things that the run lacked, such as a plugin. */
  notices?: string[];
  /** Request of the agent to the user, without which it can't continue. */
  needsUser?: string;
  savedNotes?: string[];
  plansUpdated?: string[];
  /** The posts in its answer have been processed. */
  postsTaken?: boolean;
  /** All of these posts were already queued or published because of an earlier answer. */
  postsKnown?: boolean;
  /** Posts for which there is no channel. */
  postsLost?: { channel: string; text: string }[];
  todosUpdated?: string[];
  cardProposals?: string[];
  scheduleProposals?: string[];

  executionMode?: "chat" | "project-read" | "work";
  access?: "folder" | "ask" | "full";
  /** Why it has fewer permissions than its agent. */
  accessNote?: string;
  workingFolderCanonical?: string | null;
  isolated?: boolean;
  /** Has tools for the photos and videos of its projects. */
  mediaPreparation?: boolean;
  allowedCommands?: string[] | null;
  requestMessages?: { role: string; content: unknown }[];

  /** Files that the run changed. */
  changes?: { status: string; path: string }[] | null;
  changesError?: string | null;
  /** Result of the agent's `testCommand`. Without `seconds`, the command could not be started. */
  checks?: { command: string; ok: boolean; code?: number | null; output: string; seconds?: number } | null;
  hasDiff?: boolean;
  diff?: string | null;
  checkpoint?: string | null;
  /** Files and folders that are not in the restore point: the first hundred of each kind, and their total number. */
  checkpointCoverage?: {
    omitted: { path: string }[];
    omittedCount: number;
    excluded: string[];
    excludedCount: number;
  } | null;
  /** The changes are in a copy of the folder and wait for the user's decision. */
  pendingMerge?: boolean;
  /** Path of that copy. */
  sandbox?: string | null;
  merged?: boolean;
  discarded?: boolean;
  reverted?: boolean;
  revertedFiles?: number;
  revertedNames?: string[];
  /** Files that were deleted or changed without being in a restore point. */
  beyondUndo?: { status: string; path: string }[];
  /** Files outside its folder that its agent changed, according to its steps. */
  changedOutside?: string[];
  /** Its rowid in the database. */
  row?: number;
  /**
   * The record is shortened for lists: long texts are cut off, `activity` is missing, and `changes` has only the first
   * ones.
   */
  cut?: boolean;
  /** Number of steps other than texts. `activity` of the complete record has them. */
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
  /** The imported chat that this one continues, and its title at that time. */
  follows?: { conversationId: string; title?: string };
  /** In lists sorted by use: when the last request was made. */
  lastUsed?: number;
  /** In search results: the excerpt that contains the search words. */
  found?: string;
}

export interface Message {
  id: string;
  role: "user" | "assistant" | string;
  text: string;
  timestamp: number;
  metadata: unknown;
}

/**
 * Sorts records by time, the newest first. Of records from the same second, the one that comes later in `rows` is
 * first.
 */
export const latestFirst = <Row extends { createdAt: number }>(rows: Row[]): Row[] =>
  rows.toReversed().sort((left, right) => right.createdAt - left.createdAt);

/** Title that the back end gives to chats without a name. */
const unnamed = "New conversation";

/** Returns the title of a chat, empty if it has none. */
export const chatTitle = ({ title, organization }: Pick<Conversation, "title"> & Partial<Conversation>): string =>
  organization?.title || (title === unnamed ? "" : title);

/** Converts the time of an imported record, which can be in seconds, in milliseconds or a text. 0 if there is none. */
export function parseTimestamp(timestamp: unknown): number {
  if (typeof timestamp === "number") return timestamp > 1e11 ? timestamp / 1000 : timestamp;
  return (typeof timestamp === "string" && Date.parse(timestamp) / 1000) || 0;
}
