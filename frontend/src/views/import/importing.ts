import { call } from "../../bridge/call";
import { listen } from "../../bridge/events";
import type { ImportJob } from "../../bridge/records";
import { createStore } from "../../bridge/store";
import { refreshWorkspace, workspace, workspaceCall } from "../../bridge/workspace";

/** The program or service that wrote the conversations, as the back end calls it. */
export type Source = "openai" | "anthropic" | "gemini" | "codex" | "claude-code" | "tavrel";

interface Session {
  name: string;
  size: number;
  eligible: boolean;
}

/** Data on a file that is known before it is analyzed. */
export interface Facts {
  path: string;
  filename: string;
  size?: number;
  supported: boolean;
  conversationData?: boolean;
  source?: Source | null;
  /** The first of `sessionTotal` sessions. */
  sessions?: Session[];
  sessionTotal?: number;
  categories: string[];
  /** ZIP files inside the ZIP. One of them can be the actual export. */
  archives?: string[];
  /** Number of pictures and files to which ChatGPT messages refer. */
  chatFiles?: number;
  error?: string;
}

export interface Report {
  newConversations: number;
  newMessages: number;
  updatedMessages: number;
}

/** Contents of a Claude export besides its conversations. */
export interface Parts {
  projects: { name: string; documents: number; exists: boolean }[];
  globalMemories: number;
  projectMemories: number;
}

export interface PartsReport {
  projects: number;
  documents: number;
  notes: number;
}

/** Result of importing the pictures and files of an export. */
export interface FilesReport {
  conversations: number;
  stored: number;
  already: number;
  missing: number;
  tooLarge: number;
  unreadable: number;
}

/** Record of an import whose file has been analyzed. */
export interface Looked extends ImportJob {
  filename?: string;
  count?: number;
  messages?: number;
  skipped?: number;
  error?: string;
  createdAt?: number;
  report?: Report;
}

declare module "../../bridge/commands" {
  interface Results {
    inspect_import_files: Facts[];
    choose_import_files: string[];
    import_account: string;
    begin_import: string;
    finish_import: Report;
    import_chat_files: FilesReport;
  }
}
declare module "../../bridge/events" {
  interface Events {
    "quarn:import-progress": { id: string; count?: number; status?: string };
  }
}
declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    previewExportParts: { payload: { path: string }; result: Parts };
    importExportParts: { payload: { path: string }; result: PartsReport };
    preview: {
      payload: { id: string; offset: number; titles: true };
      /** `project` is null if none was chosen for this chat alone. */
      result: { samples: { id: string; title: string; project: string | null }[]; total: number };
    };
    mapImport: { payload: { id: string; conversationId: string; projectId: string | null }; result: true };
  }
}

export interface Item {
  facts: Facts;
  /** Undefined until the user chooses it, if the file doesn't tell. */
  source?: Source;
  /** Only for Tavrel's own exports. The other sources determine the account. */
  account?: string;
  /** The selected sessions of an archive. */
  sessions: string[];
  project: string;
  withFiles: boolean;
  /** Contents besides conversations, once the file was analyzed. */
  parts?: Parts;
  withParts: boolean;
  /** `choosing`: the user has to add information. Only one file at a time is `looking`, `ready` or `bringing`. */
  stage: "choosing" | "waiting" | "looking" | "ready" | "bringing" | "done" | "failed";
  job?: string;
  count: number;
  looked?: Looked;
  titles: string[];
  report?: Report;
  files?: FilesReport;
  added?: PartsReport;
  problem?: unknown;
}

export const importing = createStore<Item[]>([]);

const find = (path: string) => importing.get().find(({ facts }) => facts.path === path);

export function change(path: string, part: Partial<Item>) {
  importing.set((all) => all.map((item) => (item.facts.path === path ? { ...item, ...part } : item)));
}

const isPart = /^(projects|memories)\b.*\.json$/i;

const hasChats = ({ facts }: Item) =>
  !isPart.test(facts.filename) && (facts.conversationData || (facts.sessions?.length ?? 0) > 0);

const hasParts = ({ categories, filename }: Facts) =>
  isPart.test(filename) || categories.includes("projects") || categories.includes("memories");

export const isSessions = ({ facts }: Item) => !facts.conversationData && (facts.sessions?.length ?? 0) > 0;

/** Whether the session is that of a Claude Code subagent, which is part of another session. */
const isHelper = (name: string) => /(^|\/)agent-[^/]*$/.test(name);

const accountOf: Record<Exclude<Source, "tavrel">, string> = {
  openai: "openai",
  codex: "openai",
  anthropic: "anthropic",
  "claude-code": "anthropic",
  gemini: "gemini",
};

function begin(facts: Facts): Item {
  const item: Item = {
    facts,
    source: facts.source ?? undefined,
    sessions: (facts.sessions ?? [])
      .filter(({ name, eligible }) => eligible && !isHelper(name))
      .map(({ name }) => name),
    project: "",
    withFiles: (facts.chatFiles ?? 0) > 0,
    withParts: hasParts(facts),
    stage: "waiting",
    count: 0,
    titles: [],
  };
  if (facts.error) return { ...item, stage: "failed", problem: facts.error };
  if (!hasChats(item)) return { ...item, stage: item.withFiles || item.withParts ? "waiting" : "failed" };
  const knows = item.source && item.source !== "tavrel" && !isSessions(item);
  return { ...item, stage: knows ? "waiting" : "choosing" };
}

const endings = new Map<string, (status: string) => void>();
const ended = new Map<string, string>();

listen("quarn:import-progress", ({ id, count, status }) => {
  if (status) {
    ended.set(id, status);
    endings.get(id)?.(status);
  } else if (count !== undefined) {
    const item = importing.get().find(({ job }) => job === id);
    if (item) change(item.facts.path, { count });
  }
});

listen("bridge:reconnected", async () => {
  await refreshWorkspace();
  for (const { id, status } of workspace.get().imports) if (status !== "analyzing") endings.get(id)?.(status ?? "");
});

const endOf = (id: string) =>
  ended.has(id) ? Promise.resolve() : new Promise<void>((resolve) => endings.set(id, () => resolve()));

/** Set by "Import all files": the following ones need no further confirmation. */
let all = false;

async function findChats({ facts: { path }, source, account, sessions }: Item) {
  const accountId = account ?? (await call("import_account", { provider: accountOf[source as "openai"] }));
  const job = await call("begin_import", {
    path,
    provider: source!,
    accountId,
    sessionEntries: sessions.length > 0 ? sessions : null,
  });
  if (!find(path)) return void (await call("cancel_import", { id: job })); // removed meanwhile
  change(path, { job });
  await endOf(job);
  await refreshWorkspace();
  const looked = workspace.get().imports.find(({ id }) => id === job) as Looked | undefined;
  if (looked?.status === "cancelled") return;
  if (looked?.status !== "ready") throw looked?.error ?? "Import is not ready; analyze it again";
  const { samples } = await workspaceCall("preview", { id: job, offset: 0, titles: true });
  change(path, { looked, titles: samples.map(({ title }) => title) });
}

/** Whether the export has no projects or memories. Most Claude exports have files for them, even if they are empty. */
const isEmpty = (problem: unknown) =>
  problem instanceof Error && problem.message.startsWith("No projects.json or memories.json with content was found.");

async function findParts(item: Item) {
  const { path } = item.facts;
  try {
    change(path, { parts: await workspaceCall("previewExportParts", { path }) });
  } catch (problem) {
    // The chats are imported anyway.
    if (!hasChats(item)) throw problem;
    if (!isEmpty(problem)) change(path, { problem });
  }
}

async function lookThrough(item: Item) {
  const { path } = item.facts;
  change(path, { stage: "looking", count: 0, problem: undefined });
  if (item.withParts) await findParts(item);
  if (hasChats(item)) await findChats(item);
  change(path, { stage: "ready" });
}

/** Whether the import can be retried. One that couldn't begin, for example for lack of disk space, stays ready. */
async function canStillBegin({ job }: Item) {
  await refreshWorkspace();
  return workspace.get().imports.some(({ id, status }) => id === job && status === "ready");
}

async function attempt(item: Item, work: (item: Item) => Promise<void>) {
  const { path } = item.facts;
  try {
    await work(item);
  } catch (problem) {
    const now = find(path);
    if (now) change(path, { stage: (await canStillBegin(now)) ? "ready" : "failed", problem });
  }
}

const isBusy = ({ stage }: Item) => stage === "looking" || stage === "ready" || stage === "bringing";

/** Analyzes the next file. Files are handled one by one: one that is ready waits for the user first. */
export async function goOn(): Promise<void> {
  // Chats come before the files that belong to them, whatever the order in which they were chosen.
  const waiting = importing.get().filter(({ stage }) => stage === "waiting");
  const next = waiting.find(hasChats) ?? waiting[0];
  const isElsewhere = workspace.get().imports.some((job) => isOpen(job, importing.get()));
  if (!next || isElsewhere || importing.get().some(isBusy)) return;
  await attempt(next, lookThrough);
  const item = find(next.facts.path);
  if (item?.stage === "ready" && all) return bringIn(item);
  return goOn();
}

export async function bringIn(item: Item, andTheRest = all): Promise<void> {
  all = andTheRest;
  await attempt(item, async ({ facts: { path }, job, project, withFiles, withParts, parts }) => {
    change(path, { stage: "bringing", problem: undefined });
    const report = job ? await call("finish_import", { id: job, projectId: project || null }) : undefined;
    change(path, { report });
    const added = withParts && parts ? await workspaceCall("importExportParts", { path }) : undefined;
    const files = withFiles ? await call("import_chat_files", { path }) : undefined;
    change(path, { stage: "done", added, files });
    await refreshWorkspace();
  });
  return goOn();
}

export async function leaveOut({ facts: { path }, job, stage }: Item): Promise<void> {
  importing.set((items) => items.filter(({ facts }) => facts.path !== path));
  if (job && stage !== "done" && stage !== "failed") {
    await call("cancel_import", { id: job });
    if (stage === "looking") await endOf(job);
    if (stage === "bringing") return; // continues when the import has ended
    await refreshWorkspace();
  }
  return goOn();
}

export async function addFiles(paths: string[]): Promise<void> {
  if (paths.length === 0) return;
  const described = await call("inspect_import_files", { paths });
  const isOver = (path: string) => ["done", "failed", undefined].includes(find(path)?.stage);
  const fresh = described.filter(({ path }) => isOver(path)).map(begin);
  const chosen = new Set(fresh.map(({ facts }) => facts.path));
  all = false;
  importing.set((items) => [...items.filter(({ facts }) => !chosen.has(facts.path)), ...fresh]);
  void goOn();
}

const often = 2000;

/**
 * Checks regularly whether an import of an earlier page has ended, since this page gets no event for it. Returns a
 * function that stops this.
 */
export function followOthers(): () => void {
  const look = () => void refreshWorkspace().then(goOn, () => undefined);
  const timer = setInterval(look, often);
  return () => clearInterval(timer);
}

/** Whether an earlier page has begun this import and it is not finished. */
export const isOpen = ({ id, status }: ImportJob, items: readonly Item[]) =>
  (status === "ready" || status === "analyzing" || status === "committing") && !items.some(({ job }) => job === id);
