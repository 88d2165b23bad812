import { readFileSync } from "node:fs";
import type { Workspace } from "./standInBackEnd";

/** The chats of the stand-in back end: listing, messages, and agents that write, plan, ask and change files. */

const now = () => Math.floor(Date.now() / 1000);
const pageSize = 100;

const plainOrganization = () => ({ projectId: "", title: "", pinned: false, archived: false, tags: [] });

const conversations = ({ records }: Workspace) => (records.conversations ??= []);
const messages = ({ records }: Workspace, id: string) =>
  (records.messages ??= []).filter(({ conversationId }) => conversationId === id);

const findConversation = (workspace: Workspace, id: string) => {
  const conversation = conversations(workspace).find((one) => one.id === id);
  if (!conversation) throw new Error("Conversation not found");
  conversation.organization ??= plainOrganization();
  return conversation;
};

function addMessage(workspace: Workspace, conversationId: string, role: string, text: string, metadata: object) {
  const id = crypto.randomUUID();
  (workspace.records.messages ??= []).push({ id, conversationId, role, text, metadata, timestamp: now() });
}

const cut = (text: unknown) => (typeof text === "string" && text.length > 600 ? `${text.slice(0, 400)}…` : text);

/** Returns a run as lists contain it: with the beginnings of long texts and the number of steps. */
export function shortRun({ requestMessages, diff, activity, ...run }: any) {
  const short = Object.fromEntries(Object.entries(run).map(([name, value]) => [name, cut(value)]));
  const isCut = activity?.length > 0 || Object.keys(run).some((name) => run[name] !== short[name]);
  return { ...short, steps: activity?.filter(({ kind }: any) => kind !== "say").length, cut: isCut };
}

const endStatuses = ["completed", "failed", "cancelled", "rejected", "blocked", "interrupted"];

/** Returns the active runs, those that wait for the user, and the latest ones. */
export const currentRuns = (tasks: any[]) =>
  tasks.filter(
    ({ status, pendingMerge }, index) => index >= tasks.length - 100 || !endStatuses.includes(status) || pendingMerge,
  );

export const chatActions: Record<string, (args: any, workspace: Workspace) => unknown> = {
  runsOfConversation: ({ id }, { tasks }) => tasks.filter(({ conversationId }) => conversationId === id).map(shortRun),
  endedRuns: ({ query = "", agent, project, statuses = endStatuses, changed, offset = 0 }, { tasks }) => {
    const words = query.toLowerCase().split(/\s+/).filter(Boolean);
    const endOf = ({ finishedAt, createdAt }: any) => finishedAt ?? createdAt;
    const all = tasks
      .filter(
        (task) =>
          !task.hidden &&
          statuses.includes(task.status) &&
          (!agent || task.agentId === agent) &&
          (!project || task.projectId === project) &&
          (!changed || task.changes?.length > 0) &&
          words.every((word: string) => `${task.prompt} ${task.output}`.toLowerCase().includes(word)),
      )
      .sort((left, right) => endOf(right) - endOf(left));
    return { total: all.length, items: all.slice(offset, offset + pageSize).map(shortRun) };
  },
  search: ({ query = "", agent, project, account, unfiled, archived = false, offset = 0, ids }, workspace) => {
    const words = query.toLowerCase().split(/\s+/).filter(Boolean);
    const all = conversations(workspace).filter((one) => {
      const organization = one.organization ?? plainOrganization();
      const text = `${one.title} ${organization.title} ${organization.tags.join(" ")}`.toLowerCase();
      return (
        organization.archived === archived &&
        words.every((word: string) => text.includes(word)) &&
        (!agent || one.agentId === agent) &&
        (!account || one.accountId === account) &&
        (!project || organization.projectId === project) &&
        (!unfiled || !organization.projectId)
      );
    });
    const pinned = (one: any) => Number(one.organization?.pinned ?? false);
    const sorted = all.toSorted((left, right) => pinned(right) - pinned(left));
    if (ids) return { ids: sorted.map(({ id }) => id) };
    const items = sorted.slice(offset, offset + pageSize).map((one) => ({
      ...one,
      organization: one.organization ?? plainOrganization(),
      title: one.organization?.title || one.title,
    }));
    return { total: all.length, items, related: [], indexing: false, indexFailed: false };
  },
  conversation: ({ id, newest }, workspace) => {
    if (!conversations(workspace).some((one) => one.id === id))
      throw new Error("Local database operation failed; data was not reset");
    const { organization, ...header } = findConversation(workspace, id);
    const all = messages(workspace, id);
    const earlier = newest && all.length > newest * 4 ? all.length - newest : 0;
    return { header, organization, messages: all.slice(earlier), earlier };
  },
  newConversation: ({ agentId = "", projectId = "", accountId, title = "" }, workspace) => {
    const account = workspace.records.accounts?.find(
      ({ id }) => !accountId || accountId === "auto" || id === accountId,
    );
    if (!account) throw new Error("Account not found");
    const conversation = {
      id: crypto.randomUUID(),
      title: "New conversation",
      accountId: account.id,
      provider: account.provider,
      agentId,
      timestamp: now(),
      type: "native",
      organization: { ...plainOrganization(), projectId, title },
    };
    conversations(workspace).unshift(conversation);
    return { id: conversation.id };
  },
  organize: ({ id, patch }, workspace) => Object.assign(findConversation(workspace, id).organization, patch),
  organizeMany: ({ patches }, workspace) => {
    const there = conversations(workspace).filter(({ id }) => id in patches);
    if (there.length === 0) throw new Error("Conversation not found");
    return Object.fromEntries(
      there.map(({ id }) => {
        const { organization } = findConversation(workspace, id);
        const before = Object.fromEntries(Object.keys(patches[id]).map((key) => [key, organization[key]]));
        Object.assign(organization, patches[id]);
        return [id, before];
      }),
    );
  },
  deleteConversations: ({ ids }, workspace) => {
    const stays = (id: string) => !ids.includes(id);
    workspace.records.conversations = conversations(workspace).filter(({ id }) => stays(id));
    workspace.tasks.splice(0, Infinity, ...workspace.tasks.filter(({ conversationId }) => stays(conversationId)));
    return true;
  },
  hasMaker: () => false,
  previewRevert: ({ undo }) =>
    undo
      ? { count: 0, files: [], authors: {} }
      : { count: 2, files: ["notes.md", "src/prices.ts"], authors: { "src/prices.ts": "Eva" } },
  hideRun: ({ id }, { tasks }) => {
    tasks.find((task) => task.id === id).hidden = true;
    return true;
  },
};

const answer = `Three steps, and the second one matters most.

1. Write down **what you owe** and to whom.
2. Ask for instalments *before* the date passes.
3. Put the date into your calendar.

| Month | To pay |
|---|---:|
| January | 1 200 |
| February | 1 200 |

\`\`\`python
def rest(total, paid):
    return max(0, total - paid)  # never below zero
\`\`\`
`;

const diff = `diff --git a/src/prices.ts b/src/prices.ts
--- a/src/prices.ts
+++ b/src/prices.ts
@@ -12,3 +12,4 @@ export function price
 const base = 100;
-const tax = 0.2;
+const tax = 0.21;
+const rounding = 2;
 return base;
`;

const work = [
  { kind: "say", text: "I'll look at how the prices are made first." },
  { kind: "read", text: "/home/me/shop/src/prices.ts" },
  { kind: "web", text: "Search: reduced tax rate 2026" },
  {
    kind: "terminal",
    text: "npm test -- prices",
    call: "t1",
    printed:
      "✓ prices.test.ts (12 tests)     84ms\n✓ taxes.test.ts (3 tests)        11ms\n\nTest files  2 passed\n     Tests  15 passed",
  },
  { kind: "file", text: "Edit /home/me/shop/src/prices.ts" },
];

const plan = (done: number) =>
  ["Read how prices are made", "Find the new rate", "Change it and run the tests"].map((text, index) => ({
    text,
    status: index < done ? "completed" : index === done ? "in_progress" : "pending",
  }));

/** Runs an approved task, which streams its answer in small pieces as agents do. */
function start(task: any, workspace: Workspace) {
  const { emit, records } = workspace;
  const agent = records.agents?.find(({ id }) => id === task.agentId);
  const works = agent?.permission && agent.permission !== "read-only";
  Object.assign(task, { status: "running", activity: [], partialOutput: "", usage: null });
  if (task.conversationId)
    addMessage(workspace, task.conversationId, "user", task.prompt, { taskId: task.id, attachments: task.attachments });
  const pieces = (task.prompt.includes("long") ? answer.repeat(12) : answer).match(/[^]{1,6}/g) ?? [];
  const steps = works ? [...work] : [];
  const waits = () => (records.toolRequests ?? []).some(({ run }) => run === task.id);
  if (agent?.permission === "ask") {
    const input = JSON.stringify(
      { command: "npm test -- prices", description: "Run the tests of the prices" },
      null,
      2,
    );
    (records.toolRequests ??= []).push({ run: task.id, id: crypto.randomUUID(), tool: "Bash", input, at: now() });
  }
  if (task.prompt.includes("fail"))
    return setTimeout(() => {
      Object.assign(task, { status: "failed", error: "The service sent no answer", finishedAt: now() });
      emit("quarn:task-progress", { id: task.id, status: "failed" });
    }, 600);
  let tick = 0;
  const timer = setInterval(() => {
    if (task.status !== "running") return end(task.status);
    if (waits()) return;
    tick++;
    if (steps.length > 0) {
      if (tick % 12) return;
      const activity = [{ ...steps.shift()!, at: now() }];
      task.activity.push(...activity);
      task.plan = plan(Math.min(2, Math.floor((work.length - steps.length) / 2)));
      emit("quarn:task-progress", { id: task.id, activity });
      return emit("quarn:task-progress", { id: task.id, plan: task.plan });
    }
    const delta = pieces.shift();
    if (delta === undefined) return end("completed");
    task.partialOutput += delta;
    emit("quarn:task-progress", { id: task.id, delta });
  }, 25);
  function end(status: string) {
    clearInterval(timer);
    Object.assign(task, { status, finishedAt: now() });
    if (status === "completed") {
      task.output = task.partialOutput;
      task.usage = { inputTokens: 5200, outputTokens: 640, totalTokens: 5840, actualModel: task.model || "sonnet" };
      if (works) {
        const changes = [{ status: "M", path: "src/prices.ts" }];
        Object.assign(task, { plan: plan(3), changes, diff, hasDiff: true, checkpoint: "before" });
      }
      if (task.conversationId)
        addMessage(workspace, task.conversationId, "assistant", task.output, { taskId: task.id });
    }
    emit("quarn:task-progress", { id: task.id, status });
  }
}

const stored = (path: string) => ({ name: path.split("/").pop(), path, kind: "file" });

export const chatCommands: Record<string, (args: any, workspace: Workspace) => unknown> = {
  create_run: (request, workspace) => {
    const { tasks, records } = workspace;
    const { conversationId, agentId, accountId, model, prompt, attachments } = request;
    const agent = records.agents?.find(({ id }) => id === agentId);
    const chat = conversations(workspace).find(({ id }) => id === conversationId);
    const running = tasks.find((one) => one.conversationId === conversationId && one.status === "running");
    if (running && conversationId && agent?.permission === "full") {
      addMessage(workspace, conversationId, "user", prompt, { followUpOf: running.id });
      return { ...running, steered: true };
    }
    const task = {
      id: crypto.randomUUID(),
      status: "waiting-approval",
      prompt,
      createdAt: now(),
      output: "",
      conversationId,
      accountId: accountId || chat?.accountId,
      agentId,
      model,
      attachments: attachments?.map(stored),
      executionMode: agent?.permission && agent.permission !== "read-only" ? "work" : "chat",
      access: agent?.permission,
      requestMessages: [{ role: "user", content: prompt }],
    };
    tasks.push(task);
    if (!agent || agent.permission === "full" || agent.autoApprove) start(task, workspace);
    return task;
  },
  decide_run: ({ id, approve }, workspace) => {
    const task = workspace.tasks.find((one) => one.id === id);
    if (approve) start(task, workspace);
    else task.status = "rejected";
    return task;
  },
  cancel_run: ({ id }, { tasks }) => {
    tasks.find((task) => task.id === id).status = "cancelled";
  },
  revert_run: ({ id, undo }, { tasks }) =>
    Object.assign(
      tasks.find((task) => task.id === id),
      { reverted: !undo, revertedFiles: 3 },
    ),
  tool_requests: ({ id }, { records }) => (records.toolRequests ?? []).filter(({ run }) => run === id),
  answer_tool_request: ({ request }, { records }) => {
    records.toolRequests = (records.toolRequests ?? []).filter(({ id }) => id !== request);
  },
  context_action: ({ conversation, action }, workspace) => {
    const all = messages(workspace, conversation).length;
    if (action === "summarize" && all === 0) throw new Error("There is nothing to summarise yet");
    return {
      messages: all,
      carried: Math.min(20, all),
      window: 20,
      messageTokens: 3800,
      summaryTokens: all > 20 ? 420 : 0,
      untilAutomatic: Math.max(0, 40 - all),
      summarizedThrough: all > 20 ? all - 12 : 0,
      summaryAt: all > 20 ? now() - 4000 : null,
      enabled: true,
      busy: action === "summarize",
      problem: null,
      continuing: false,
    };
  },
  inspect_attachments: ({ paths }) =>
    paths.map((path: string) => ({ name: path.split("/").pop(), kind: "file", bytes: 48_000 })),
  save_pasted_image: ({ mediaType }) => `/tmp/pasted-${now()}.${mediaType.split("/")[1]}`,
  image_preview: ({ path }) =>
    /\.(heic|avif)$/.test(path)
      ? null
      : readFileSync(new URL("../public/brand/tavrel-app.png", import.meta.url), "base64"),
  open_local: () => null,
};
