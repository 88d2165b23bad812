import type { Agent, Project, Task } from "../../bridge/records";
import { answererName, chatOf, requestOf } from "../../bridge/runs";
import { useWorkspace } from "../../bridge/workspace";
import { truncate, t } from "../../texts";
import type { TeamTask } from "../team/team";

/** Maximum length of a name in lists and announcements. */
const maxTitleLength = 120;

/** Returns the request with which an agent is told to continue its work. */
export const continuePrompt = () => t("Continue where you left off.", "Pokračuj tam, kde jsi přestal.");

/**
 * Returns what a run was about, in the words of its request. Runs that only continue something have the same request,
 * so they are named after their chats. Components use useRunTitle(), which knows these names.
 */
export function runTitle(task: Task, names: ReadonlyMap<string, string> | undefined): string {
  // The whole text, since the first line is often a greeting.
  const words = requestOf(task).trim().replace(/\s+/g, " ");
  const about = truncate(words, maxTitleLength) || t("No text", "Bez textu");
  return (about === continuePrompt() && names?.get(chatOf(task))) || about;
}

/** Returns the id under which the page shows the run. The run of a team member is part of the team's work. */
export const workPageId = (task: TeamTask) => task.teamRunId || task.id;

interface RunAssignment {
  agent: Agent | undefined;
  project: Project | undefined;
  name: string;
}

/** Returns who works on a run, and for which project. */
export const useRunAssignment = ({ agentId, accountId, projectId }: Task): RunAssignment =>
  useWorkspace(({ agents, accounts, projects }) => {
    const agent = agents.find(({ id }) => id === agentId);
    const account = accounts.find(({ id }) => id === accountId);
    return { agent, project: projects.find(({ id }) => id === projectId), name: answererName(agent, account) };
  });

interface State {
  label: string;
  tone: "plain" | "agent" | "warn" | "bad";
}

/** Returns the state of a run as a short label, undefined for a plain success. */
export function stateOf({ status, pendingMerge, reverted, discarded }: Task): State | undefined {
  if (pendingMerge) return { label: t("changes to review", "změny k posouzení"), tone: "agent" };
  switch (status) {
    case "completed":
      if (reverted) return { label: t("undone", "vráceno"), tone: "plain" };
      return discarded ? { label: t("discarded", "zahozeno"), tone: "plain" } : undefined;
    case "waiting-approval":
      return { label: t("asks you", "ptá se"), tone: "agent" };
    case "running":
      return { label: t("working", "pracuje"), tone: "agent" };
    case "queued":
    case "preparing-attachments":
      return { label: t("queued", "ve frontě"), tone: "plain" };
    case "failed":
      return { label: t("failed", "nepovedlo se"), tone: "bad" };
    case "interrupted":
      return { label: t("interrupted", "přerušeno"), tone: "warn" };
    case "blocked":
      return { label: t("blocked", "zablokováno"), tone: "warn" };
    case "rejected":
      return { label: t("not started", "nespuštěno"), tone: "plain" };
    case "cancelled":
      return { label: t("stopped", "zastaveno"), tone: "plain" };
  }
}
