/**
 * The records of the workspace as the back end sends them. Records carry more members than stand here; a view that
 * reads another one adds it. Times are seconds since 1970 unless a name says otherwise.
 */

export interface Account {
  id: string;
  alias: string;
  method: "api" | "acp" | "codex" | "claude-code" | "gemini-cli" | "ollama" | "zozeva";
  provider: string;
  endpoint?: string;
  profile?: "default" | "isolated";
  execution?: "chat" | "project-read";
  acpAgent?: string;
  status?: string;
  diagnostics?: string | null;
  models?: (string | { id: string; name?: string })[] | null;
  extraModels?: (string | { id: string; name?: string })[] | null;
  lastSuccess?: number | null;
}

export interface Agent {
  id: string;
  name: string;
  accountId?: string;
  model?: string;
  effort?: string;
  permission?: "read-only" | "work" | "ask" | "full";
  avatar?: string;
  instructions?: string;
}

export interface Project {
  id: string;
  name: string;
  icon?: string;
  folder?: string;
  instructions?: string;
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

export interface Task {
  id: string;
  status: TaskStatus;
  conversationId: string;
  accountId: string;
  agentId: string;
  model: string;
  prompt: string;
  projectId: string | null;
  createdAt: number;
  output: string;
  partialOutput?: string | null;
  error?: string | null;
  usage: unknown;
  activity?: unknown[];
  plan?: unknown;
  hasDiff?: boolean;
  /** Present when the heavy members (logs, diff, request) were left out; the action `task` gives the whole record. */
  trimmed?: boolean;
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
  agentId: string;
  timestamp: number | string;
  type: string;
  organization: Organization;
}

export interface Message {
  id: string;
  role: "user" | "assistant" | string;
  text: string;
  timestamp: number;
  metadata: unknown;
}
