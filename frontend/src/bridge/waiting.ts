import { call } from "./call";
import type { Setting } from "./records";
import { type ToolRequest, isShown } from "./runs";
import { createStore, useStore } from "./store";
import { refreshWorkspace, useWorkspace, workspace } from "./workspace";

const pollInterval = 1500;
const none: ToolRequest[] = [];

/** Permission requests of running agents, by run. */
const requests = createStore<Record<string, ToolRequest[]>>({});
const answered = new Set<string>();

const running = () =>
  Object.values(workspace.get().tasks)
    .filter(({ status }) => status === "running")
    .map(({ id }) => id);

async function loadRequests() {
  const found = await Promise.all(
    running().map(async (id) => {
      // Keep the known requests if this fails; the next poll follows soon.
      const waiting = await call("tool_requests", { id }).catch(() => requests.get()[id]);
      return [id, (waiting ?? none).filter((request) => !answered.has(request.id))] as const;
    }),
  );
  const asking = found.filter(([, waiting]) => waiting.length > 0);
  if (asking.length > 0 || Object.keys(requests.get()).length > 0) requests.set(Object.fromEntries(asking));
}

/**
 * Polls for permission requests while agents are working, since there is no event for them. Returns a function that
 * stops this.
 */
export function pollToolRequests(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isPolling = false;
  let isStopped = false;
  const next = async () => {
    timer = undefined;
    isPolling = true;
    await loadRequests();
    isPolling = false;
    if (!isStopped && running().length > 0) timer = setTimeout(next, pollInterval);
  };
  const begin = () => {
    if (!timer && !isPolling && running().length > 0) timer = setTimeout(next, 0);
  };
  const end = workspace.subscribe(begin);
  begin();
  return () => {
    isStopped = true;
    clearTimeout(timer);
    end();
  };
}

export const toolRequestsOf = (run: string): ToolRequest[] => requests.get()[run] ?? none;
export const useToolRequests = (run: string): ToolRequest[] => useStore(requests, (all) => all[run] ?? none);

/** Returns the id of each run's first request. */
export const useFirstRequests = (): string[] =>
  useStore(requests, (all) => Object.values(all).map(([first]) => first!.id));

/** Returns the runs that wait for the user: to start, to use a tool, or for a decision about their changes. */
export function useWaitingRuns(): string[] {
  const asking = useStore(requests, (all) => Object.keys(all));
  const undecided = useWorkspace(({ tasks }) =>
    Object.values(tasks)
      .filter((task) => isShown(task) && (task.status === "waiting-approval" || task.pendingMerge))
      .map(({ id }) => id),
  );
  return [...asking, ...undecided];
}

export const isWaitingWorkflow = ({ kind, status }: Setting) => kind === "workflow-run" && status === "waiting";

/** Returns the workflow runs that wait for the user's approval before their next step. */
export const useWaitingWorkflows = () => useWorkspace(({ settings }) => settings.filter(isWaitingWorkflow));

/** Returns how many runs and workflow runs wait for the user. */
export const useWaitingWorkCount = () => useWaitingRuns().length + useWaitingWorkflows().length;

export async function answerToolRequest(run: string, request: string, allow: boolean, always = false): Promise<void> {
  await call("answer_tool_request", { id: run, request, allow, ...(always && { always }) });
  if (always) void refreshWorkspace(); // the agent's record lists its permissions
  answered.add(request);
  requests.set(({ [run]: asked = none, ...others }) => {
    const rest = asked.filter(({ id }) => id !== request);
    return rest.length > 0 ? { ...others, [run]: rest } : others;
  });
}
