import { call } from "../../bridge/call";
import { methodOf } from "../../bridge/methods";
import type { Account, Agent, Setting, Task } from "../../bridge/records";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import type { ModelRoute } from "../accounts/models";

declare module "../../bridge/commands" {
  interface Results {
    team_action: unknown;
  }
}

/** A member as the user confirms it. */
export interface Member {
  agent: Agent;
  account: Account;
  model: string;
  permission: "work" | "read-only";
  access: "folder" | "ask" | "full";
  backups: { id: string; alias: string }[];
  projectContext: string;
}

/** The task of a team, and everything that it may see and use. */
export interface Scope {
  objective: string;
  lead: Member;
  workers: Member[];
  workFolder?: string;
  chat: string | null;
  attachments: string[];
  digest: string;
}

export interface TeamRequest {
  objective: string;
  projectId: string;
  leadAgentId: string;
  workerAgentIds: string[];
  attachments: string[];
  conversationId: string;
  routes: Routes;
}

/** The user's choices for this team only, by agent id. */
export type Routes = Record<string, Required<ModelRoute>>;

type AgentName = { id: string; name: string };

/** Record of a team's work. What its members did is in their runs. */
export interface TeamRun extends Setting {
  status: "running" | "completed" | "blocked" | "cancelled" | "interrupted";
  createdAt: number;
  finishedAt?: number;
  error?: string;
  originConversation?: string;
  lead: AgentName;
  workers: AgentName[];
  /** Ids of the members' runs, the oldest first. */
  taskIds: string[];
  /** Indexes of the workers, in the order in which they work. */
  order?: number[];
  step?: number;
}

export interface TeamTask extends Task {
  reviewId?: string | null;
}

export const previewTeam = async (request: TeamRequest) =>
  (await call("team_action", { action: "preview", payload: request })) as Scope;

export async function startTeam(request: TeamRequest, digest: string) {
  await call("team_action", { action: "start", payload: { ...request, digest, confirmed: true } });
  await refreshWorkspace();
}

export async function stopTeam(id: string) {
  await call("team_action", { action: "cancel", payload: { id } });
  await refreshWorkspace();
}

export const isTeamRun = (id: string) => id.startsWith("team-run:");

const isTeam = (setting: Setting): setting is TeamRun => setting.kind === "team-run";

export const useTeamRun = (id: string): TeamRun | undefined =>
  useWorkspace(({ settings }) => settings.filter(isTeam).find((run) => run.id === id));

/** Returns the teams that work or have worked for a chat. */
export const useTeamsOf = (chat: string): TeamRun[] =>
  useWorkspace(({ settings }) =>
    settings.filter(isTeam).filter(({ originConversation }) => originConversation === chat),
  );

/** Whether members can use the account. It has to support files, since they get those of the request. */
const isTeamAccount = (account: Account | undefined) =>
  account?.status === "connected" && methodOf(account).files && account.execution !== "project-read";

/** Whether the agent can join the lead's team. Without an account of its own, it uses the lead's. */
export const canJoin = (agent: Agent, lead: Agent, accounts: readonly Account[]) =>
  agent.id !== lead.id &&
  (!accounts.some(({ id }) => id === agent.accountId) ||
    isTeamAccount(accounts.find(({ id }) => id === agent.accountId)));

export const teamAccounts = (accounts: readonly Account[]) => accounts.filter(isTeamAccount);

/**
 * Returns an account and a model for each member that doesn't name both, null if the user has to choose. An empty model
 * is the account's default. Omits workers that use the lead's account.
 */
export function routesOf(
  lead: Agent,
  workers: readonly Agent[],
  accounts: readonly Account[],
  chosen: Routes,
): Record<string, Required<ModelRoute> | null> {
  const suitable = teamAccounts(accounts);
  const routeOf = (agent: Agent): Required<ModelRoute> | null => {
    const own = accounts.find(({ id }) => id === agent.accountId);
    const account = own ?? (suitable.length === 1 ? suitable[0] : undefined);
    return chosen[agent.id] ?? (isTeamAccount(account) ? { accountId: account!.id, model: "" } : null);
  };
  const isComplete = (agent: Agent) =>
    Boolean(agent.model?.trim()) && isTeamAccount(accounts.find(({ id }) => id === agent.accountId));
  const usesLeads = (agent: Agent) =>
    !accounts.some(({ id }) => id === agent.accountId) || agent.accountId === lead.accountId;
  const incomplete = [lead, ...workers.filter((agent) => !usesLeads(agent))].filter((agent) => !isComplete(agent));
  return Object.fromEntries(incomplete.map((agent) => [agent.id, routeOf(agent)]));
}
