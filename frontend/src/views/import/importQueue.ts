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
export interface FileFacts {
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
export interface ExportParts {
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
export interface AnalyzedImport extends ImportJob {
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
    inspect_import_files: FileFacts[];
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
    previewExportParts: { payload: { path: string }; result: ExportParts };
    importExportParts: { payload: { path: string }; result: PartsReport };
    preview: {
      payload: { id: string; offset: number; titles: true };
      /** `project` is null if none was chosen for this chat alone. */
      result: { samples: { id: string; title: string; project: string | null }[]; total: number };
    };
    mapImport: { payload: { id: string; conversationId: string; projectId: string | null }; result: true };
  }
}

export interface ImportItem {
  facts: FileFacts;
  /** Undefined until the user chooses it, if the file doesn't tell. */
  source?: Source;
  /** Only for Tavrel's own exports. The other sources determine the account. */
  account?: string;
  /** The selected sessions of an archive. */
  sessions: string[];
  project: string;
  withFiles: boolean;
  /** Contents besides conversations, once the file was analyzed. */
  parts?: ExportParts;
  withParts: boolean;
  /** `choosing`: the user has to add information. Only one file at a time is `analyzing`, `ready` or `importing`. */
  stage: "choosing" | "waiting" | "analyzing" | "ready" | "importing" | "done" | "failed";
  job?: string;
  count: number;
  analyzed?: AnalyzedImport;
  titles: string[];
  report?: Report;
  files?: FilesReport;
  added?: PartsReport;
  problem?: unknown;
}

export const importItems = createStore<ImportItem[]>([]);

const find = (path: string) => importItems.get().find(({ facts }) => facts.path === path);

export function updateItem(path: string, part: Partial<ImportItem>) {
  importItems.set((all) => all.map((item) => (item.facts.path === path ? { ...item, ...part } : item)));
}

const partFileName = /^(projects|memories)\b.*\.json$/i;

const hasChats = ({ facts }: ImportItem) =>
  !partFileName.test(facts.filename) && (facts.conversationData || (facts.sessions?.length ?? 0) > 0);

const hasParts = ({ categories, filename }: FileFacts) =>
  partFileName.test(filename) || categories.includes("projects") || categories.includes("memories");

export const hasOnlySessions = ({ facts }: ImportItem) => !facts.conversationData && (facts.sessions?.length ?? 0) > 0;

/** Whether the session is that of a Claude Code subagent, which is part of another session. */
const isSubagent = (name: string) => /(^|\/)agent-[^/]*$/.test(name);

const accountProviders: Record<Exclude<Source, "tavrel">, string> = {
  openai: "openai",
  codex: "openai",
  anthropic: "anthropic",
  "claude-code": "anthropic",
  gemini: "gemini",
};

function createItem(facts: FileFacts): ImportItem {
  const item: ImportItem = {
    facts,
    source: facts.source ?? undefined,
    sessions: (facts.sessions ?? [])
      .filter(({ name, eligible }) => eligible && !isSubagent(name))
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
  const hasSource = item.source && item.source !== "tavrel" && !hasOnlySessions(item);
  return { ...item, stage: hasSource ? "waiting" : "choosing" };
}

const endHandlers = new Map<string, (status: string) => void>();
const endedJobs = new Map<string, string>();

listen("quarn:import-progress", ({ id, count, status }) => {
  if (status) {
    endedJobs.set(id, status);
    endHandlers.get(id)?.(status);
  } else if (count !== undefined) {
    const item = importItems.get().find(({ job }) => job === id);
    if (item) updateItem(item.facts.path, { count });
  }
});

listen("bridge:reconnected", async () => {
  await refreshWorkspace();
  for (const { id, status } of workspace.get().imports) if (status !== "analyzing") endHandlers.get(id)?.(status ?? "");
});

const waitForEnd = (id: string) =>
  endedJobs.has(id) ? Promise.resolve() : new Promise<void>((resolve) => endHandlers.set(id, () => resolve()));

/** Set by "Import all files": the following ones need no further confirmation. */
let importsAll = false;

async function analyzeChats({ facts: { path }, source, account, sessions }: ImportItem) {
  const accountId = account ?? (await call("import_account", { provider: accountProviders[source as "openai"] }));
  const job = await call("begin_import", {
    path,
    provider: source!,
    accountId,
    sessionEntries: sessions.length > 0 ? sessions : null,
  });
  if (!find(path)) return void (await call("cancel_import", { id: job })); // removed meanwhile
  updateItem(path, { job });
  await waitForEnd(job);
  await refreshWorkspace();
  const analyzed = workspace.get().imports.find(({ id }) => id === job) as AnalyzedImport | undefined;
  if (analyzed?.status === "cancelled") return;
  if (analyzed?.status !== "ready") throw analyzed?.error ?? "Import is not ready; analyze it again";
  const { samples } = await workspaceCall("preview", { id: job, offset: 0, titles: true });
  updateItem(path, { analyzed, titles: samples.map(({ title }) => title) });
}

/** Whether the export has no projects or memories. Most Claude exports have files for them, even if they are empty. */
const hasNoParts = (problem: unknown) =>
  problem instanceof Error && problem.message.startsWith("No projects.json or memories.json with content was found.");

async function analyzeParts(item: ImportItem) {
  const { path } = item.facts;
  try {
    updateItem(path, { parts: await workspaceCall("previewExportParts", { path }) });
  } catch (problem) {
    // The chats are imported anyway.
    if (!hasChats(item)) throw problem;
    if (!hasNoParts(problem)) updateItem(path, { problem });
  }
}

async function analyze(item: ImportItem) {
  const { path } = item.facts;
  updateItem(path, { stage: "analyzing", count: 0, problem: undefined });
  if (item.withParts) await analyzeParts(item);
  if (hasChats(item)) await analyzeChats(item);
  updateItem(path, { stage: "ready" });
}

/** Whether the import can be retried. One that couldn't begin, for example for lack of disk space, stays ready. */
async function canRetry({ job }: ImportItem) {
  await refreshWorkspace();
  return workspace.get().imports.some(({ id, status }) => id === job && status === "ready");
}

async function runStep(item: ImportItem, work: (item: ImportItem) => Promise<void>) {
  const { path } = item.facts;
  try {
    await work(item);
  } catch (problem) {
    const now = find(path);
    if (now) updateItem(path, { stage: (await canRetry(now)) ? "ready" : "failed", problem });
  }
}

const isBusy = ({ stage }: ImportItem) => stage === "analyzing" || stage === "ready" || stage === "importing";

/** Analyzes the next file. Files are handled one by one: one that is ready waits for the user first. */
export async function analyzeNext(): Promise<void> {
  // Chats come before the files that belong to them, whatever the order in which they were chosen.
  const waiting = importItems.get().filter(({ stage }) => stage === "waiting");
  const next = waiting.find(hasChats) ?? waiting[0];
  const isOtherRunning = workspace.get().imports.some((job) => isUnfinished(job, importItems.get()));
  if (!next || isOtherRunning || importItems.get().some(isBusy)) return;
  await runStep(next, analyze);
  const item = find(next.facts.path);
  if (item?.stage === "ready" && importsAll) return startImport(item);
  return analyzeNext();
}

export async function startImport(item: ImportItem, importRest = importsAll): Promise<void> {
  importsAll = importRest;
  await runStep(item, async ({ facts: { path }, job, project, withFiles, withParts, parts }) => {
    updateItem(path, { stage: "importing", problem: undefined });
    const report = job ? await call("finish_import", { id: job, projectId: project || null }) : undefined;
    updateItem(path, { report });
    const added = withParts && parts ? await workspaceCall("importExportParts", { path }) : undefined;
    const files = withFiles ? await call("import_chat_files", { path }) : undefined;
    updateItem(path, { stage: "done", added, files });
    await refreshWorkspace();
  });
  return analyzeNext();
}

export async function skipItem({ facts: { path }, job, stage }: ImportItem): Promise<void> {
  importItems.set((items) => items.filter(({ facts }) => facts.path !== path));
  if (job && stage !== "done" && stage !== "failed") {
    await call("cancel_import", { id: job });
    if (stage === "analyzing") await waitForEnd(job);
    if (stage === "importing") return; // continues when the import has ended
    await refreshWorkspace();
  }
  return analyzeNext();
}

export async function addFiles(paths: string[]): Promise<void> {
  if (paths.length === 0) return;
  const described = await call("inspect_import_files", { paths });
  const isFinished = (path: string) => ["done", "failed", undefined].includes(find(path)?.stage);
  const newItems = described.filter(({ path }) => isFinished(path)).map(createItem);
  const chosen = new Set(newItems.map(({ facts }) => facts.path));
  importsAll = false;
  importItems.set((items) => [...items.filter(({ facts }) => !chosen.has(facts.path)), ...newItems]);
  void analyzeNext();
}

const pollInterval = 2000;

/**
 * Checks regularly whether an import of an earlier page has ended, since this page gets no event for it. Returns a
 * function that stops this.
 */
export function pollOtherImports(): () => void {
  const poll = () => void refreshWorkspace().then(analyzeNext, () => undefined);
  const timer = setInterval(poll, pollInterval);
  return () => clearInterval(timer);
}

/** Whether an earlier page has begun this import and it is not finished. */
export const isUnfinished = ({ id, status }: ImportJob, items: readonly ImportItem[]) =>
  (status === "ready" || status === "analyzing" || status === "committing") && !items.some(({ job }) => job === id);
