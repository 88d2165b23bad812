import type { Workspace } from "./standIn";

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
  restore: ({ id, version }, workspace) => {
    const plan = plans(workspace).find((one) => one.id === id);
    return planActions.save!({ ...plan, text: plan.versions[version].text }, workspace);
  },
  delete: ({ id }, workspace) => {
    workspace.records.plans = plans(workspace).filter((plan) => plan.id !== id);
    return true;
  },
};

export const planningCommands: Record<string, (args: any, workspace: Workspace) => unknown> = {
  todo_action: ({ action, payload }, workspace) => todoActions[action]!(payload, workspace),
  plan_action: ({ action, payload }, workspace) => planActions[action]!(payload, workspace),
};
