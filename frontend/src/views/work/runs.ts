import type { Agent, Project, Task } from "../../bridge/records";
import { answerer, chatOf, requestOf } from "../../bridge/runs";
import { useWorkspace } from "../../bridge/workspace";
import { inShort, t } from "../../texts";
import type { TeamTask } from "../team/team";

/** As much as one line of a list, or somebody who listens, can take. */
const longestName = 120;

/** What an agent is told that is to go on with its work. */
export const goOnWords = () => t("Continue where you left off.", "Pokračuj tam, kde jsi přestal.");

/**
 * What a run was about, in the words of whoever asked for it. Those that only go on with something all ask for the same:
 * the names of their chats tell them apart. Views take `useAbout()`, which knows these.
 */
export function aboutOf(task: Task, names: ReadonlyMap<string, string> | undefined): string {
  // All of it, as the first line is often a greeting.
  const words = requestOf(task).trim().replace(/\s+/g, " ");
  const about = inShort(words, longestName) || t("No text", "Bez textu");
  return (about === goOnWords() && names?.get(chatOf(task))) || about;
}

/** Where the page shows it: what a member of a team does is part of the team's work. */
export const placeOfRun = (task: TeamTask) => task.teamRunId || task.id;

interface Taking {
  agent: Agent | undefined;
  project: Project | undefined;
  name: string;
}

/** Who works on a run and for what. */
export const useTaking = ({ agentId, accountId, projectId }: Task): Taking =>
  useWorkspace(({ agents, accounts, projects }) => {
    const agent = agents.find(({ id }) => id === agentId);
    const account = accounts.find(({ id }) => id === accountId);
    return { agent, project: projects.find(({ id }) => id === projectId), name: answerer(agent, account) };
  });

interface State {
  label: string;
  tone: "plain" | "agent" | "warn" | "bad";
}

/** How a run stands, in a word; a plain success needs none. */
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
