/** Schedules and workflows of the stand-in back end: sample records, and the commands that change them. */
import { randomUUID } from "node:crypto";

const now = Math.floor(Date.now() / 1000);

export const automation = () => [
  {
    id: "schedule:briefing",
    kind: "schedule",
    name: "Morning briefing",
    prompt: "Tell me what needs my decision today.",
    agentId: "ada",
    time: "07:00",
    days: [1, 2, 3, 4, 5],
    briefing: true,
    enabled: true,
    autoApprove: true,
    lastResult: "reported",
    lastFinishedAt: now - 7200,
    conversationId: "chat-7",
  },
  {
    id: "schedule:jobs",
    kind: "schedule",
    name: "New flats in Brno",
    prompt: "Tell me when there is a flat with two rooms and a balcony.",
    agentId: "ada",
    watch: true,
    time: "08:00",
    until: "20:00",
    everyMinutes: 30,
    watchUrls: ["https://flats.example/brno"],
    days: [1, 2, 3, 4, 5, 6, 7],
    enabled: true,
    autoApprove: true,
    lastResult: "unchanged",
    lastTaskId: "flats",
    lastRunAt: now - 600,
  },
  {
    id: "watch-pages:schedule:jobs",
    kind: "watch-pages",
    pages: {},
    changes: { "https://flats.example/brno": { taskId: "flats", at: now - 90_000 } },
  },
  {
    id: "schedule:news",
    kind: "schedule",
    name: "News of the day",
    prompt: "Prepare my news digest.",
    agentId: "ben",
    time: "06:30",
    days: [1, 2, 3, 4, 5, 6, 7],
    news: true,
    newsFeeds: ["https://daily.example/rss", "https://agency.example/feed"],
    newsHours: 24,
    enabled: true,
    autoApprove: true,
    lastResult: "reported",
    lastFinishedAt: now - 3600,
    conversationId: "chat-news",
    lastTaskId: "news",
  },
  {
    id: "schedule:backup",
    kind: "schedule",
    name: "Check the shop's orders",
    prompt: "Compare the orders of the week with the stock.",
    agentId: "cleo",
    time: "18:00",
    moreTimes: ["12:00"],
    days: [5],
    enabled: false,
    lastError: "The schedule's agent no longer exists",
  },
  {
    id: "workflow:letter",
    kind: "workflow",
    name: "Letter to a customer",
    steps: [
      { kind: "agent", agentId: "ada", prompt: "Write a friendly answer to this customer." },
      { kind: "agent", agentId: "ben", prompt: "Check every price and date in it." },
      { kind: "approve", text: "Does the letter sound right?" },
      { kind: "agent", agentId: "cleo", prompt: "Put it into the customer's folder." },
    ],
    schedule: { enabled: false, time: "08:00", days: [1, 2, 3, 4, 5] },
    input: { label: "What did the customer write?" },
  },
  {
    id: "workflow-run:1",
    kind: "workflow-run",
    workflowId: "workflow:letter",
    name: "Letter to a customer",
    steps: [
      { kind: "agent", agentId: "ada", prompt: "Write a friendly answer to this customer." },
      { kind: "agent", agentId: "ben", prompt: "Check every price and date in it." },
      { kind: "approve", text: "Does the letter sound right?" },
      { kind: "agent", agentId: "cleo", prompt: "Put it into the customer's folder." },
    ],
    status: "waiting",
    step: 2,
    outputs: [
      { step: 0, kind: "agent", agentId: "ada", taskId: "run-0", at: now - 900 },
      { step: 1, kind: "agent", agentId: "ben", taskId: "run-1", at: now - 300 },
    ],
    createdAt: now - 1200,
  },
];

const news = {
  summary:
    "A quiet day for the markets, while heavy rain closes roads in the north. Two decisions on energy prices are expected before the evening.",
  sections: [
    {
      title: "At home",
      items: [
        {
          title: "Heavy rain closes roads in the north",
          url: "https://daily.example/rain",
          source: "The Daily",
          time: "2026-12-31 21:40",
          why: "Trains replace buses until Sunday, so plan more time for the way to work.",
        },
        {
          title: "Libraries open on Sundays from March on",
          url: "https://daily.example/libraries",
          source: "The Daily",
          time: "2026-12-31 18:05",
          why: "Four towns begin; the others decide in the spring.",
        },
      ],
    },
    {
      title: "Economy",
      items: [
        {
          title: "Energy regulator decides on prices tonight",
          url: "https://agency.example/energy",
          source: "Agency",
          time: "2026-12-31 16:20",
          why: "It sets what households pay for the next half a year.",
        },
      ],
    },
  ],
  watch: ["The decision on energy prices at 18:00"],
};

/** Finished runs of some of these schedules. */
export const automaticRuns = () => [
  {
    id: "flats",
    status: "completed",
    conversationId: "chat-flats",
    agentId: "ada",
    prompt: "Tell me when there is a flat with two rooms and a balcony.",
    output: "There is one in Lidická street.",
    createdAt: now - 90_000,
    finishedAt: now - 89_900,
    pageChanges:
      "\nhttps://flats.example/brno changed since the last check:\n+ Lidická 12, 2 rooms, balcony, 18 500\n+ 41 offers\n- 40 offers\n",
  },
  {
    id: "news",
    status: "completed",
    conversationId: "chat-news",
    agentId: "ben",
    prompt: "Prepare my news digest.",
    output: `\`\`\`tavrel-news\n${JSON.stringify(news)}\n\`\`\``,
    createdAt: now - 3700,
    finishedAt: now - 3600,
  },
];

type Records = { records: Record<string, any[]> };
const rowsOf = ({ records }: Records) => (records.settings ??= []);

function put(workspace: Records, value: any) {
  const rows = rowsOf(workspace);
  const at = rows.findIndex(({ id }) => id === value.id);
  if (at < 0) rows.push(value);
  else rows[at] = value;
  return value;
}

function remove({ records }: Records, id: string) {
  records.settings = (records.settings ?? []).filter((row) => row.id !== id);
  return true;
}

const find = (workspace: Records, id: string) => rowsOf(workspace).find((row) => row.id === id);

export const automationCommands: Record<string, (args: any, workspace: any) => unknown> = {
  schedule_action: ({ action, payload }, workspace) => {
    if (action === "save") return put(workspace, { ...payload.value, kind: "schedule" });
    if (action === "delete") return remove(workspace, payload.id);
    if (action === "runNow") return { id: randomUUID(), conversationId: "chat-1" };
    return false;
  },
  schedule_proposal_action: ({ action, payload }, workspace) => {
    const proposal = find(workspace, payload.id);
    const schedule = { ...proposal, id: `schedule:${randomUUID()}`, kind: "schedule", enabled: true };
    const answered = { edit: "edited", confirm: "confirmed", dismiss: "cancelled" }[action as string];
    put(workspace, { ...proposal, status: answered, scheduleId: schedule.id });
    return action === "confirm" ? put(workspace, { ...schedule, autoApprove: payload.autoApprove }) : schedule;
  },
  workflow_action: ({ action, payload }, workspace) => {
    if (action === "save")
      return put(workspace, { ...payload.value, id: payload.value.id || `workflow:${randomUUID()}`, kind: "workflow" });
    if (action === "delete") return remove(workspace, payload.id);
    const row = find(workspace, payload.id);
    if (action === "stop") return put(workspace, { ...row, status: "cancelled" });
    if (action === "approve")
      return put(workspace, {
        ...row,
        status: "completed",
        step: row.step + 1,
        outputs: [...row.outputs, { step: row.step, kind: "approve", note: payload.note, at: now }],
      });
    if (action === "start")
      return put(workspace, {
        ...row,
        id: `workflow-run:${randomUUID()}`,
        kind: "workflow-run",
        workflowId: row.id,
        status: "running",
        step: 0,
        outputs: [],
        createdAt: now,
      });
    return null;
  },
  journal_action: ({ action, payload }, workspace) => {
    const dayOf = (seconds: number) => new Date(seconds * 1000).toLocaleDateString("sv");
    const ended = workspace.tasks.filter(({ finishedAt }: any) => finishedAt);
    if (action === "save") return Boolean(put(workspace, { id: `journal:${payload.day}`, note: payload.note }));
    if (action === "days") {
      const days = new Map<string, number>();
      for (const { finishedAt } of ended) days.set(dayOf(finishedAt), (days.get(dayOf(finishedAt)) ?? 0) + 1);
      return [...days].slice(0, 60).map(([day, runs], index) => ({ day, runs, note: index % 9 === 3 }));
    }
    const items = ended
      .filter(({ finishedAt }: any) => dayOf(finishedAt) === payload.day)
      .slice(0, 40)
      .map(({ finishedAt, agentId, conversationId, prompt, status }: any) => ({
        at: finishedAt,
        status: status === "failed" ? "failed" : "completed",
        agent: agentId,
        agentId,
        project: "",
        title: prompt,
        conversationId,
      }));
    const failed = items.filter(({ status }: any) => status === "failed").length;
    const agents = [...new Set(items.map(({ agent }: any) => agent))].map((name) => ({
      name,
      runs: items.filter(({ agent }: any) => agent === name).length,
    }));
    const note = find(workspace, `journal:${payload.day}`)?.note ?? "";
    return { day: payload.day, done: items.length - failed, failed, agents, projects: [], plans: [], items, note };
  },
  news_action: ({ payload }) =>
    payload.feeds.map((address: string, index: number) =>
      index % 2
        ? { address, problem: "no readable story" }
        : { address, name: "The Daily", stories: 15, newest: now - 1800, headline: "Rain after a long summer" },
    ),
};
