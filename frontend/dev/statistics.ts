import type { Workspace } from "./standInBackEnd";

/** Statistics about the runs of the stand-in back end, and the figures that its accounts report. */

const now = () => Math.floor(Date.now() / 1000);
const tokensOf = ({ usage }: any) => (usage?.inputTokens ?? 0) + (usage?.outputTokens ?? 0);
const endOf = ({ finishedAt, createdAt }: any) => finishedAt ?? createdAt;

function counts(tasks: any[], nameOf: (task: any) => string | undefined) {
  const names = new Map<string, { runs: number; failed: number; tokens: number }>();
  for (const task of tasks) {
    const name = nameOf(task);
    if (!name) continue;
    const count = names.get(name) ?? { runs: 0, failed: 0, tokens: 0 };
    names.set(name, {
      runs: count.runs + 1,
      failed: count.failed + Number(task.status === "failed"),
      tokens: count.tokens + tokensOf(task),
    });
  }
  return [...names].map(([name, count]) => ({ name, ...count })).sort((a, b) => b.runs - a.runs);
}

const totals = (tasks: any[]) =>
  counts(tasks, () => "all").map(({ runs, failed, tokens }) => ({ runs, failed, tokens }))[0] ?? {
    runs: 0,
    failed: 0,
    tokens: 0,
  };

function statistics({ days: count }: { days: number }, { tasks, records }: Workspace) {
  const finished = tasks.filter(({ status }) => status === "completed" || status === "failed");
  const ago = (task: any) => Math.floor((now() - endOf(task)) / 86_400);
  const inPeriod = finished.filter((task) => ago(task) < count);
  const named = (list: string, member: string) => (id: string) =>
    records[list]?.find((row) => row.id === id)?.[member] as string | undefined;
  const part = (size: number, of: (date: Date) => number) => {
    const parts = Array<number>(size).fill(0);
    for (const task of inPeriod) parts[of(new Date(endOf(task) * 1000))]!++;
    return parts;
  };
  return {
    days: Array.from({ length: count }, (_, index) => {
      const before = count - 1 - index;
      const { runs, failed, tokens } = totals(inPeriod.filter((task) => ago(task) === before));
      const day = new Date((now() - before * 86_400) * 1000).toISOString().slice(0, 10);
      return { day, done: runs - failed, failed, tokens, saved: tokens };
    }),
    agents: counts(inPeriod, ({ agentId }) => named("agents", "name")(agentId)),
    projects: counts(inPeriod, ({ projectId }) => named("projects", "name")(projectId)),
    models: counts(inPeriod, ({ model }) => model),
    actualModels: counts(inPeriod, ({ model }) => model),
    accounts: counts(inPeriod, ({ accountId }) => named("accounts", "alias")(accountId)),
    hours: part(24, (date) => date.getHours()),
    weekdays: part(7, (date) => (date.getDay() + 6) % 7),
    totals: { ...totals(inPeriod), activeDays: new Set(inPeriod.map(ago)).size, avgSeconds: 520 },
    previous: totals(finished.filter((task) => ago(task) >= count && ago(task) < 2 * count)),
    longest: inPeriod.slice(0, 5).map((task) => ({
      seconds: task.finishedAt - task.createdAt,
      title: task.prompt,
      agent: named("agents", "name")(task.agentId) ?? "",
    })),
    savings: {
      tokens: totals(inPeriod).tokens,
      runs: inPeriod.length,
      used: totals(inPeriod).tokens,
      uncounted: 12,
      models: counts(inPeriod, () => "Claude Sonnet").map(({ name, runs, tokens }) => ({
        name,
        runs,
        used: tokens,
        saved: tokens,
      })),
    },
  };
}

function usage({ since }: { since: number }, { tasks }: Workspace) {
  const { runs, tokens } = totals(tasks.filter(({ createdAt }) => createdAt >= since));
  const row = { accountId: "claude", cacheIncludedInInput: false, cacheWriteTokens: null, unknownRuns: 0 };
  return {
    rows: [
      { ...row, model: "sonnet", runs, inputTokens: tokens, outputTokens: tokens / 8, cacheReadTokens: tokens * 6 },
      { ...row, accountId: "gone", model: "CLI default (model not reported)", runs: 3, unknownRuns: 3 },
    ],
    automatic: [{ kind: "summaries", runs: 14, totalTokens: 61_000 }],
  };
}

function refresh({ id }: { id: string }, { records }: Workspace) {
  const account = records.accounts?.find((row) => row.id === id);
  const window = (usedPercent: number, windowDurationMins: number, hours: number) => ({
    usedPercent,
    windowDurationMins,
    resetsAt: now() + hours * 3600,
  });
  const observation = {
    id: `account-observation:${id}`,
    configuration: { method: account.method, profile: account.profile, executable: account.executable },
    status: "reported",
    authStatus: "reported",
    plan: account.method === "codex" ? "plus" : "max",
    limits: [{ name: "5 h", primary: window(93, 300, 2), secondary: window(41, 10_080, 70) }],
    observedAt: now(),
    limitsObservedAt: now(),
    lastAttemptAt: now(),
    loginExpiresAt: now() + 20 * 86_400,
  };
  records.settings = [...(records.settings ?? []).filter((row) => row.id !== observation.id), observation];
  return observation;
}

export const statisticsCommands = { stats_action: statistics, usage_report: usage, refresh_account_metadata: refresh };
