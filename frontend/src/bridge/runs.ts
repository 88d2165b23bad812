import { call } from "./call";
import type { Account, Agent, Task, TaskStatus } from "./records";
import { refreshWorkspace, withRuns, workspace, workspaceCall } from "./workspace";

declare module "./commands" {
  interface Results {
    /** The new run, or the running one that has taken over the message (`steered`). */
    create_run: Task & { steered?: boolean };
    decide_run: Task;
    cancel_run: null;
    merge_run: Task;
    revert_run: Task;
    tool_requests: ToolRequest[];
    answer_tool_request: null;
  }
}

/** An agent's request for permission to use a tool. */
export interface ToolRequest {
  id: string;
  tool: string | null;
  /** The tool's arguments as indented JSON. */
  input: string;
  /** Current text of a file that the tool would overwrite. */
  before?: string;
  at: number;
}

const finalStatuses: TaskStatus[] = ["completed", "failed", "cancelled", "interrupted", "rejected", "blocked"];

/** Returns when the work began. Waiting for approval or in the queue doesn't count. */
export const startTimeOf = ({ startedAt, createdAt }: Task) => startedAt ?? createdAt;

/** Returns the name of the agent that answers, or else of the account. */
export const answererName = (agent: Agent | undefined, account: Account | undefined): string =>
  agent?.name || account?.alias || "Tavrel";

/** Returns how many tokens a run read and wrote. Tokens read from the cache are included. */
export function tokensOf({ usage }: Pick<Task, "usage">) {
  const written = usage?.outputTokens ?? 0;
  const total = usage?.totalTokens ?? (usage?.inputTokens ?? 0) + written;
  return { read: Math.max(0, total - written), written, total };
}

/** Removes the heading that names the sender of a message between agents. For views that show the sender themselves. */
export function withoutHeading(text: string): string {
  const end = text.indexOf("\n\n");
  return end < 0 ? text : text.slice(end + 2);
}

/** Returns the user's own text. */
export const userPromptOf = ({ chatPrompt, prompt }: Pick<Task, "chatPrompt" | "prompt">) => chatPrompt || prompt;

/** Whether the request was written by another agent, or delivers its answer. */
export const isFromAgent = ({ askedBy, answeredBy }: Task) => Boolean(askedBy || answeredBy);

/** Returns the request without the heading that names the sender. */
export const requestOf = (task: Task) => (isFromAgent(task) ? withoutHeading(userPromptOf(task)) : userPromptOf(task));

/** Returns the chat in which the user sees the run. */
export const chatOf = ({ originConversation, conversationId }: Task) => originConversation ?? conversationId;

export const isOver = ({ status }: Pick<Task, "status">) => finalStatuses.includes(status);

export const isShown = ({ hidden }: Pick<Task, "hidden">) => !hidden;

/** Whether the user requested the run, and not a schedule, a workflow, a review or another agent. */
export const isRequestedByUser = (task: Task) =>
  !task.scheduleId && !task.workflowRunId && !task.reviewOf && !isFromAgent(task);

/** Shows the record that a command returned, then loads what else has changed. */
async function show(task: Task): Promise<void> {
  workspace.set((current) => ({ ...current, tasks: withRuns(current.tasks, { records: [task] }) }));
  await refreshWorkspace();
}

/** Starts a waiting run, or rejects it. */
export const decideRun = async (id: string, approve: boolean) => show(await call("decide_run", { id, approve }));

export async function stopRun(id: string) {
  const problem = await call("cancel_run", { id }).catch((reason: unknown) => reason);
  await refreshWorkspace();
  const task = workspace.get().tasks[id];
  // No error if the run ended just before the request.
  if (problem && !(task && isOver(task))) throw problem;
}

/** Applies the changes of a run that worked in a copy to the folder, or discards them. */
export const mergeRun = async (id: string, apply: boolean) => show(await call("merge_run", { id, apply }));

/** Restores the folder to its state before the run. `undo` reverses that. */
export const revertRun = async (id: string, undo: boolean) => show(await call("revert_run", { id, undo }));

/** Hides a run that came to nothing from the user's lists. */
export async function hideRun(id: string) {
  await workspaceCall("hideRun", { id });
  await refreshWorkspace();
}
