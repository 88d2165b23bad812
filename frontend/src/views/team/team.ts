import { call } from "../../bridge/call";
import { methodOf } from "../../bridge/methods";
import type { Account, Agent, Setting, Task } from "../../bridge/records";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";

declare module "../../bridge/commands" {
  interface Results {
    team_action: unknown;
  }
}

/** A member as the person confirms it. */
export interface Member {
  agent: Agent;
  account: Account;
  model: string;
  permission: "work" | "read-only";
  access: "folder" | "ask" | "full";
  backups: { id: string; alias: string }[];
  projectContext: string;
}

/** What a team is to do, and all that it may see and use. */
export interface Scope {
  objective: string;
  lead: Member;
  workers: Member[];
  workFolder?: string;
  chat: string | null;
  attachments: string[];
  digest: string;
}

export interface Wish {
  objective: string;
  projectId: string;
  leadAgentId: string;
  workerAgentIds: string[];
  attachments: string[];
  conversationId: string;
}

type Who = { id: string; name: string };

/** A team's work as the page keeps it; what its members did stands in their runs. */
export interface TeamRun extends Setting {
  status: "running" | "completed" | "blocked" | "cancelled" | "interrupted";
  createdAt: number;
  finishedAt?: number;
  error?: string;
  originConversation?: string;
  lead: Who;
  workers: Who[];
  /** The members' runs, the oldest first. */
  taskIds: string[];
  /** Places of the workers, in the order in which they work. */
  order?: number[];
  step?: number;
}

export interface TeamTask extends Task {
  teamRunId?: string | null;
  teamStage?: "planning" | "worker" | "review" | null;
}

export const previewTeam = async (wish: Wish) =>
  (await call("team_action", { action: "preview", payload: wish })) as Scope;

export async function startTeam(wish: Wish, digest: string) {
  await call("team_action", { action: "start", payload: { ...wish, digest, confirmed: true } });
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

/** The teams that work or have worked for a chat. */
export const useTeamsOf = (chat: string): TeamRun[] =>
  useWorkspace(({ settings }) =>
    settings.filter(isTeam).filter(({ originConversation }) => originConversation === chat),
  );

/** Only programs that can be held to what was confirmed take part. */
const fits = (account: Account | undefined) =>
  account?.status === "connected" && !!methodOf(account).decides && account.execution !== "project-read";

/** A worker without an account of its own uses the lead's. */
export const canJoin = (agent: Agent, accounts: readonly Account[]) =>
  !accounts.some(({ id }) => id === agent.accountId) || fits(accounts.find(({ id }) => id === agent.accountId));

/** The members that have to be told with which account and model they work, before there is a team. */
export function withoutRoute(lead: Agent, workers: readonly Agent[], accounts: readonly Account[]): Agent[] {
  const own = (agent: Agent) => accounts.find(({ id }) => id === agent.accountId);
  const missing = workers.filter((agent) => own(agent) && !agent.model?.trim() && agent.accountId !== lead.accountId);
  return fits(own(lead)) && lead.model?.trim() ? missing : [lead, ...missing];
}

export const teamAccounts = (accounts: readonly Account[]) => accounts.filter(fits);

/** Where the person leaves the model to the account: a team has to name one. */
export function firstModel(account: Account): string {
  const first = methodOf(account).names?.[0] ?? account.models?.[0] ?? account.extraModels?.[0] ?? "";
  return typeof first === "string" ? first : first.id;
}
