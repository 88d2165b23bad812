import type { Workspace } from "./standInBackEnd";

/** Tasks and plans of the stand-in back end. */

const now = () => Math.floor(Date.now() / 1000);

const todos = ({ records }: Workspace) => (records.todos ??= []);
const plans = ({ records }: Workspace) => (records.plans ??= []);

const todoActions: Record<string, (payload: any, workspace: Workspace) => unknown> = {
  list: (_, workspace) => todos(workspace),
  save: (change, workspace) => {
    let todo = todos(workspace).find(({ id }) => id === change.id);
    if (!todo) {
      const made = { createdAt: now(), createdBy: "user" };
      todo = { note: "", due: "", owner: "user", projectId: "", status: "open", result: "", ...made };
      todo.id = crypto.randomUUID();
      todos(workspace).unshift(todo);
    }
    const { id: _, ...rest } = change;
    return Object.assign(todo, rest, { updatedAt: now(), updatedBy: "user" });
  },
  delete: ({ id }, workspace) => {
    workspace.records.todos = todos(workspace).filter((todo) => todo.id !== id);
    return true;
  },
  clearDone: (_, workspace) => {
    const before = todos(workspace).length;
    workspace.records.todos = todos(workspace).filter(({ status }) => status !== "done");
    return before - todos(workspace).length;
  },
  plans: (_, workspace) => plans(workspace),
  reportChats: (_, { records, tasks }) => {
    const asked = new Set(tasks.filter(({ scheduleId }) => !scheduleId).map(({ conversationId }) => conversationId));
    const reporting = (records.settings ?? []).filter(({ kind }) => kind === "schedule");
    return reporting.flatMap(({ conversationId: chat }) => (chat && !asked.has(chat) ? [chat] : []));
  },
};

const planActions: Record<string, (payload: any, workspace: Workspace) => unknown> = {
  list: ({ agentId }, workspace) => plans(workspace).filter((plan) => plan.agentId === agentId),
  save: ({ id, agentId, title, text }, workspace) => {
    let plan = plans(workspace).find((one) => one.id === id || (one.agentId === agentId && one.title === title));
    if (!plan) {
      plan = { id: `agent-plan:${agentId}:${crypto.randomUUID()}`, agentId, versions: [] };
      plans(workspace).unshift(plan);
    } else if (plan.text !== text) plan.versions.unshift({ text: plan.text, at: plan.updatedAt, by: plan.updatedBy });
    return Object.assign(plan, { title, text, updatedAt: now(), updatedBy: "user" });
  },
  delete: ({ id }, workspace) => {
    workspace.records.plans = plans(workspace).filter((plan) => plan.id !== id);
    return true;
  },
};

const ideas = ({ records }: Workspace) => (records.ideas ??= []);

const ideaActions: Record<string, (payload: any, workspace: Workspace) => unknown> = {
  list: (_, workspace) => ({ status: "local", tasks: ideas(workspace) }),
  add: ({ text }, workspace) => {
    ideas(workspace).unshift({ id: crypto.randomUUID(), title: text.trim(), done: false });
    return ideas(workspace)[0];
  },
  edit: ({ id, text }, workspace) =>
    Object.assign(
      ideas(workspace).find((idea) => idea.id === id)!,
      { title: text },
    ),
  toggle: ({ id, done }, workspace) =>
    Object.assign(
      ideas(workspace).find((idea) => idea.id === id)!,
      { done },
    ),
  delete: ({ id }, workspace) => {
    workspace.records.ideas = ideas(workspace).filter((idea) => idea.id !== id);
    return { id, deleted: true };
  },
};

const prices: Record<string, [price: number, change: number]> = {
  Bitcoin: [98_240, 1.2],
  AAPL: [243.1, -0.4],
  Dogecoin: [0.3142, 6.05],
};

function dayFacts({ country }: { country: string }, { records }: Workspace) {
  const { kind, items } = records.settings?.find(({ id }) => id === "ticker") ?? { kind: "none", items: [] };
  const quote = ({ symbol }: { symbol: string }) => {
    const [price = null, changePercent = null] = prices[symbol] ?? [];
    return { symbol, price, changePercent };
  };
  return {
    nameDay: country === "off" ? { error: "off" } : { names: "Čestmír", holiday: false, country },
    prices: { coins: kind === "none" ? [] : items.map(quote) },
    zelbot: { error: "not-configured" },
    userName: null,
    at: now(),
  };
}

export const planningCommands: Record<string, (args: any, workspace: Workspace) => unknown> = {
  todo_action: ({ action, payload }, workspace) => todoActions[action]!(payload, workspace),
  ideas_action: ({ action, payload }, workspace) => ideaActions[action]!(payload, workspace),
  dashboard_feeds: dayFacts,
  plan_action: ({ action, payload }, workspace) => planActions[action]!(payload, workspace),
};
