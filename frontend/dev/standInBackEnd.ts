import type { IncomingMessage, ServerResponse } from "node:http";
import type { Plugin, ViteDevServer } from "vite";
import { version } from "../package.json";
import { automationCommands } from "./automation.ts";
import { boardCommands } from "./boards.ts";
import { calendarActions, connectionCommands } from "./connections.ts";
import { chatActions, chatCommands, currentRuns, shortRun } from "./chats.ts";
import { contactCommands } from "./contacts.ts";
import { statisticsCommands } from "./statistics.ts";
import { drawPhoto, mediaCommands, sendClip } from "./media.ts";
import { planningCommands } from "./planning.ts";
import { postCommands } from "./posts.ts";
import { filesCommands, knowledgeActions } from "./files.ts";
import { phoneCommands } from "./phones.ts";
import { speechCommands } from "./speech.ts";
import { skillActions, skillCommands } from "./skills.ts";

/** Small back end in memory, for working on the pages without a built program. It is not part of the product. */
type Answer = (args: any, workspace: Workspace) => unknown;

export interface Workspace {
  records: Record<string, any[]>;
  tasks: any[];
  emit: (event: string, payload: unknown) => void;
}

const now = () => Math.floor(Date.now() / 1000);

const kinds = ["accounts", "projects", "agents", "imports", "memory", "settings", "tasks"];
/** The records that the page received last, as JSON by kind and id. */
const sentRecords: Record<string, Map<string, string>> = {};

const recordsOf = (kind: string, all: any[]) => (kind === "tasks" ? all.map(shortRun) : all);

function changesOf(kind: string, all: any[], first: boolean) {
  const before = sentRecords[kind] ?? new Map();
  const now = (sentRecords[kind] = new Map(all.map((record) => [record.id, JSON.stringify(record)])));
  if (first) return { records: recordsOf(kind, kind === "tasks" ? currentRuns(all) : all), whole: true };
  return {
    records: recordsOf(
      kind,
      all.filter(({ id }) => before.get(id) !== now.get(id)),
    ),
    removed: [...before.keys()].filter((id) => !now.has(id)),
  };
}

const workspaceActions: Record<string, Answer> = {
  bootstrap: ({ short }, { records, tasks }) => ({
    cursor: "stand-in",
    unreadable: [],
    hasMedia: Boolean(records.media?.length),
    accountsForAsking: (records.accounts ?? []).map(({ id }) => id),
    lists: Object.fromEntries(
      kinds.map((kind) => [kind, changesOf(kind, kind === "tasks" ? tasks : (records[kind] ?? []), short === "")]),
    ),
  }),
  save: ({ kind, value }, { records }) => {
    const rows = (records[kind] ??= []);
    const at = rows.findIndex(({ id }) => id === value.id);
    if (at < 0) rows.push(value);
    else rows[at] = value;
    return true;
  },
  deleteEntity: ({ kind, id }, { records }) => {
    records[kind] = (records[kind] ?? []).filter((row) => row.id !== id);
    return true;
  },
  detectCli: ({ method }) => (method === "claude-code" ? "/usr/local/bin/claude" : null),
  ...chatActions,
  ...calendarActions,
  ...knowledgeActions,
  ...skillActions,
  backups: (_, { records }) => records.backups ?? [],
  backup: (_, { records }) => {
    const kept = { conversations: [...(records.conversations ?? [])] };
    (records.backups ??= []).unshift({ filename: `workspace-${now()}.zip`, bytes: 4_812_000, createdAt: now(), kept });
    return { path: "" };
  },
  backupPolicy: (_, { records }) => ({
    policy: records.policy?.[0] ?? { enabled: true, intervalHours: 24, keep: 7 },
    status: { status: "ok", lastAt: now() - 7200, nextAt: now() + 79_200 },
  }),
  saveBackupPolicy: (policy, { records }) => (records.policy = [policy])[0],
  previewBackup: () => ({
    token: "seen",
    counts: { conversations: 812, messages: 14_230, tasks: 640, agents: 7, projects: 12 },
  }),
  restoreBackup: ({ filename }, { records }) => {
    Object.assign(records, records.backups?.find((backup) => backup.filename === filename)?.kept);
    return { safetyBackup: "" };
  },
  task: ({ id }, { tasks }) => tasks.find((task) => task.id === id),
  toldAtStart: () => "\nShared task list: no open tasks.",
  cloudFolders: () => [],
  chatgptProjects: () => [{ id: "g-p-1", count: 14, titles: ["Tea for the wedding", "Menu for forty guests"] }],
  agentFolders: ({ base }, { records }) => ({
    base,
    folders: ["Catalogue 2026", "Diary", "Invoices", "Photos"].map((name) => ({
      name,
      sensitive: name === "Diary",
      allowed: records.settings?.[0]?.allowed.includes(name) ?? false,
      changed: now() - name.length * 90_000,
    })),
  }),
  saveAgentFolders: ({ base, allowed }, { records }) => {
    records.settings = [{ id: "agent-folders", base, allowed }];
    return true;
  },
};

const commands: Record<string, Answer> = {
  app_version: () => version,
  has_graphics_card: () => false,
  app_lock: () => ({ enabled: false, idleMinutes: 15, locked: false, available: "available" }),
  startup_database_status: () => ({ error: null, recoverable: false, locked: false, redirected: null }),
  workspace_call: ({ action, payload }, workspace) => {
    const answer = workspaceActions[action];
    if (!answer) throw new Error("Unsupported workspace operation");
    return answer(payload, workspace);
  },
  storage_space: ({ action }) => {
    const report = {
      kinds: {
        browserCaches: { bytes: 412_000_000, items: 6 },
        oldBackups: { bytes: 96_000_000, items: 4 },
        oldRestorePoints: { bytes: 0, items: 0 },
      },
      freeable: 508_000_000,
      total: 1_840_000_000,
    };
    return action === "free" ? { freed: 508_000_000, after: { kinds: {}, freeable: 0, total: 1_332_000_000 } } : report;
  },
  choose_file: () => "/home/me/Documents",
  choose_files: ({ purpose }) =>
    purpose === "media" ? ["/home/me/Pictures/rolls.jpg"] : ["/home/me/Documents/offer.pdf"],
  workspace_folder_action: ({ action, payload }) =>
    action === "status"
      ? { selected: { path: "/home/me/Documents/Tavrel" }, available: true }
      : { path: payload.path, exists: true, digest: "seen" },
  browser_downloads: ({ payload }) => ({ path: payload.path || "/home/me/Downloads", custom: Boolean(payload.path) }),
  local_work: () => [
    { folder: "/home/me/shop", name: "shop", exists: true, codex: 2, claude: 31, last: now() - 7200, project: null },
  ],
  open_web_link: () => null,
  notification_target: () => null,
  pending_feedback: () => 0,
  ...chatCommands,
  ...connectionCommands,
  ...automationCommands,
  ...boardCommands,
  ...contactCommands,
  ...statisticsCommands,
  ...mediaCommands,
  ...planningCommands,
  ...postCommands,
  ...filesCommands,
  ...skillCommands,
  ...phoneCommands(),
  ...speechCommands,
  check_account: ({ id }, { records }) => {
    const account = records.accounts?.find((row) => row.id === id);
    const models = account.method === "ollama" ? ["gemma3:4b", "qwen3:8b"] : [];
    return Object.assign(account, { status: "connected", models, lastSuccess: now() });
  },
};

async function readBody(request: IncomingMessage): Promise<string> {
  let text = "";
  for await (const piece of request) text += piece;
  return text;
}

/** Returns a plugin that serves the stand-in back end. Commands in `special` replace the usual ones. */
export function standInBackEnd(records: Record<string, any[]> = {}, special: Record<string, Answer> = {}): Plugin {
  const listeners = new Set<ServerResponse>();
  const workspace: Workspace = {
    records,
    tasks: records.tasks ?? [],
    emit: (event, payload) =>
      listeners.forEach((listener) => listener.write(`data: ${JSON.stringify({ event, payload })}\n\n`)),
  };
  const serve = ({ middlewares }: Pick<ViteDevServer, "middlewares">) => {
    middlewares.use("/bridge/events", (_, response) => {
      response.writeHead(200, { "Content-Type": "text/event-stream" }).write(": hello\n\n");
      listeners.add(response);
      response.on("close", () => listeners.delete(response));
    });
    middlewares.use("/bridge/media", drawPhoto);
    middlewares.use("/bridge/board", drawPhoto);
    middlewares.use("/bridge/shown", sendClip);
    middlewares.use("/bridge/call", async (request, response) => {
      const { command, args } = JSON.parse(await readBody(request));
      response.setHeader("Content-Type", "application/json");
      try {
        const answer = special[command] ?? commands[command];
        if (!answer) throw new Error(`Command ${command} has no stand-in`);
        response.end(JSON.stringify({ result: (await answer(args, workspace)) ?? null }));
      } catch (failure) {
        response.end(JSON.stringify({ error: (failure as Error).message }));
      }
    });
  };
  return { name: "stand-in-back-end", configureServer: serve, configurePreviewServer: serve };
}
