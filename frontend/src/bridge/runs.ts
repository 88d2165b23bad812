import { call } from "./call";
import type { Account, Agent, Task, TaskStatus } from "./records";
import { refreshWorkspace, withRuns, workspace, workspaceCall } from "./workspace";

declare module "./commands" {
  interface Results {
    /** The new run, or the one that took the message over while it works. */
    create_run: Task & { steered?: boolean };
    decide_run: Task;
    cancel_run: null;
    merge_run: Task;
    revert_run: Task;
    tool_requests: ToolRequest[];
    answer_tool_request: null;
  }
}

/** An agent waits for an answer before it uses a tool. */
export interface ToolRequest {
  id: string;
  tool: string | null;
  /** What the tool gets, as indented JSON. */
  input: string;
  /** The text of a file that it would write anew. */
  before?: string;
  at: number;
}

const ends: TaskStatus[] = ["completed", "failed", "cancelled", "interrupted", "rejected", "blocked"];

/** A task may wait long for its approval or its turn; that is no work. */
export const beginOf = ({ startedAt, createdAt }: Task) => startedAt ?? createdAt;

/** Who answers: the agent, else the account that was asked. */
export const answerer = (agent: Agent | undefined, account: Account | undefined): string =>
  agent?.name || account?.alias || "Tavrel";

/** What a run read and wrote, in tokens. What it read a second time, from its cache, is read as well. */
export function tokensOf({ usage }: Pick<Task, "usage">) {
  const written = usage?.outputTokens ?? 0;
  const total = usage?.totalTokens ?? (usage?.inputTokens ?? 0) + written;
  return { read: Math.max(0, total - written), written, total };
}

/** What another agent wrote comes under a heading that names it. Whoever shows the sender leaves that out. */
export function withoutHeading(text: string): string {
  const end = text.indexOf("\n\n");
  return end < 0 ? text : text.slice(end + 2);
}

/** What the person wrote. */
export const askedOf = ({ chatPrompt, prompt }: Pick<Task, "chatPrompt" | "prompt">) => chatPrompt || prompt;

/** Another agent wrote it, or answers with it. */
export const isFromAgent = ({ askedBy, answeredBy }: Task) => Boolean(askedBy || answeredBy);

/** What is asked, without who wrote it. */
export const requestOf = (task: Task) => (isFromAgent(task) ? withoutHeading(askedOf(task)) : askedOf(task));

/** Where the person reads of it. */
export const chatOf = ({ originConversation, conversationId }: Task) => originConversation ?? conversationId;

export const isOver = ({ status }: Pick<Task, "status">) => ends.includes(status);

export const isShown = ({ hidden }: Pick<Task, "hidden">) => !hidden;

/** The person asked for it, not a schedule, a workflow or another agent. */
export const isAskedByPerson = (task: Task) =>
  !task.scheduleId && !task.workflowRunId && !task.reviewOf && !isFromAgent(task);

/** Shows the record that a command answered at once, and then whatever else it changed. */
async function show(task: Task): Promise<void> {
  workspace.set((current) => ({ ...current, tasks: withRuns(current.tasks, { records: [task] }) }));
  await refreshWorkspace();
}

/** Lets a waiting request start, or turns it down. */
export const decideRun = async (id: string, approve: boolean) => show(await call("decide_run", { id, approve }));

export async function stopRun(id: string) {
  const problem = await call("cancel_run", { id }).catch((reason: unknown) => reason);
  await refreshWorkspace();
  const task = workspace.get().tasks[id];
  // Who is a moment too late finds the run ended all the same.
  if (problem && !(task && isOver(task))) throw problem;
}

/** Takes the changes of a run that worked in a copy over into the folder, or drops them. */
export const mergeRun = async (id: string, apply: boolean) => show(await call("merge_run", { id, apply }));

/** Puts the folder back to what it was before the run; `undo` takes that back. */
export const revertRun = async (id: string, undo: boolean) => show(await call("revert_run", { id, undo }));

/** Puts a run that came to nothing out of sight. */
export async function hideRun(id: string) {
  await workspaceCall("hideRun", { id });
  await refreshWorkspace();
}
