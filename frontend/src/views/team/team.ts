import { call } from "../../bridge/call";
import { methodOf } from "../../bridge/methods";
import type { Account, Agent, Setting, Task } from "../../bridge/records";
import { refreshWorkspace, saveRecord, useWorkspace } from "../../bridge/workspace";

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
  reviewId?: string | null;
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

/** Members get the files that came with the request. */
const fits = (account: Account | undefined) =>
  account?.status === "connected" && methodOf(account).files && account.execution !== "project-read";

/** A worker without an account of its own uses the lead's. */
export const canJoin = (agent: Agent, accounts: readonly Account[]) =>
  !accounts.some(({ id }) => id === agent.accountId) || fits(accounts.find(({ id }) => id === agent.accountId));

const ownAccount = (agent: Agent, accounts: readonly Account[]) => accounts.find(({ id }) => id === agent.accountId);

/** The members of which nobody knows yet with which account and model they work, before there is a team. */
function withoutModel(lead: Agent, workers: readonly Agent[], accounts: readonly Account[]): Agent[] {
  const missing = workers.filter(
    (agent) => ownAccount(agent, accounts) && !agent.model?.trim() && agent.accountId !== lead.accountId,
  );
  return fits(ownAccount(lead, accounts)) && lead.model?.trim() ? missing : [lead, ...missing];
}

/** Those for whom the person has to choose. */
export const withoutRoute = (lead: Agent, workers: readonly Agent[], accounts: readonly Account[]): Agent[] =>
  withoutModel(lead, workers, accounts).filter((agent) => {
    const own = ownAccount(agent, accounts);
    return !fits(own) || !usualModel(own!);
  });

/** A team has to name the models: where the person leaves that to the account, it is the account's usual one. */
export async function nameModels(lead: Agent, workers: readonly Agent[], accounts: readonly Account[]) {
  for (const agent of withoutModel(lead, workers, accounts)) {
    const own = ownAccount(agent, accounts);
    if (own && fits(own) && usualModel(own)) await saveRecord("agents", { ...agent, model: usualModel(own) });
  }
}

export const teamAccounts = (accounts: readonly Account[]) => accounts.filter(fits);

export function usualModel(account: Account): string {
  const all = [...(methodOf(account).names ?? account.models ?? []), ...(account.extraModels ?? [])];
  const usual = all.find((model) => typeof model === "object" && model.isDefault) ?? all[0] ?? "";
  return typeof usual === "string" ? usual : usual.id;
}
