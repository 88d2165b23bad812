import { call } from "./call";
import { withProject } from "./membership";
import { doesPromotion } from "./promotion";
import type { Agent, Setting } from "./records";
import { changeAgent, refreshWorkspace, useWorkspace, workspace } from "./workspace";

/** Where posts go: an account, a page, a mailbox of one network. */
export interface Channel extends Setting {
  name: string;
  platform: string;
  /** "auto": the posts of its agents wait for nobody. */
  mode: "approve" | "auto";
  enabled: boolean;
  /** Posts in 24 hours. */
  dailyLimit: number;
  /** "09:00": nothing goes out before, unless the person chose a time themselves. */
  sendTime?: string;
  projectId?: string;
  /** "saved" stands for each secret. */
  credentials: Record<string, string>;
  /** Stored to ask whose account it is; the person hasn't said yes to it. "again": they had, to an earlier sign-in. */
  unconfirmed?: boolean | "again";
  /** The network has ended the sign-in. */
  signedOut?: boolean;
}

/** An account of another service that the person has signed in to, through an app of their own there. */
export interface ServiceAccount extends Setting {
  service: string;
  name: string;
  clientId: string;
  hasClientSecret: boolean;
  projectId: string;
  /** What was approved with another one has to be approved anew. */
  revision: string;
  status: "authorized" | "not-connected";
  /** Of one that can't renew its sign-in by itself. */
  signInEndsAt?: number;
  /** The chosen folder, where it holds photos. */
  rootId?: string;
  driveId?: string;
  folderName?: string;
  identity?: Partial<Record<"name" | "displayName" | "email" | "mail" | "sub", string>>;
}

/** They take letters, which wait there as drafts until the person sends them. */
export const keepsDrafts = ({ platform }: Pick<Channel, "platform">) => platform === "gmail" || platform === "outlook";

/** Posts that go out only by the person's own hand. */
export const isSentByHand = ({ platform, credentials }: Channel) => platform === "reddit" && !credentials.clientId;

/** Its name on Reddit: "cooking". */
export const communityOf = (credentials: Channel["credentials"]) =>
  (credentials.subreddit ?? "").replace(/^(r\/)+/, "");

export const isAccount = (setting: Setting): setting is ServiceAccount => setting.kind === "promotion-account";
export const isChannel = (setting: Setting): setting is Channel => setting.kind === "publish-channel";

/** All that the person has said yes to, mailboxes included. */
export const useChannels = (): Channel[] =>
  useWorkspace(({ settings }) => settings.filter(isChannel).filter(({ unconfirmed }) => unconfirmed !== true));

export const useAccounts = (): ServiceAccount[] => useWorkspace(({ settings }) => settings.filter(isAccount));

/** When the sign-in behind a channel ends, in seconds; 0 when it has, nothing when it renews itself. */
export function signInOf(
  { credentials, unconfirmed, signedOut }: Channel,
  accounts: readonly ServiceAccount[],
): number | undefined {
  if (unconfirmed || signedOut) return 0;
  if (!credentials.connectionId) return undefined;
  const account = accounts.find(({ id }) => id === credentials.connectionId);
  const isCurrent = account?.status === "authorized" && account.revision === credentials.connectionRevision;
  if (!isCurrent) return 0;
  const end = account.signInEndsAt;
  return end && end * 1000 < Date.now() ? 0 : end;
}

const publish = <Answer>(action: string, payload: object) =>
  call("publish_action", { action, payload }) as Promise<Answer>;

export async function saveChannel(value: Partial<Channel>): Promise<Channel> {
  const saved = await publish<Channel>("saveChannel", { value });
  await refreshWorkspace();
  return saved;
}

/** Asks the network whose account it is; publishes nothing. The channel knows then whether its sign-in holds. */
export const testChannel = async (id: string) =>
  (await publish<{ account: string }>("testChannel", { id }).finally(refreshWorkspace)).account;

export async function removeChannel(id: string): Promise<void> {
  await publish("deleteChannel", { id });
  await refreshWorkspace();
}

export const writesFor = ({ publishChannels = [] }: Agent, channels: readonly Channel[]) =>
  channels.some(({ id }) => publishChannels.includes(id));

/** Mailboxes that agents read take no posts. */
export const takesPosts = ({ platform }: Pick<Channel, "platform">) => platform !== "email";

const findWriter = (agents: readonly Agent[], channels: readonly Channel[]) =>
  agents.find((agent) => writesFor(agent, channels));

/** Where posts about a project can go, and who writes them. */
export function useProjectChannels(project: string) {
  const channels = useChannels().filter(
    (channel) => takesPosts(channel) && (!channel.projectId || channel.projectId === project),
  );
  return { channels, writer: useWorkspace(({ agents }) => findWriter(agents, channels)) };
}

/** Who is asked about posts: whoever writes for a channel, else whoever works with photos and videos. */
export const usePromoter = (): Agent | undefined =>
  useWorkspace(
    ({ agents, settings }) =>
      findWriter(agents, settings.filter(isChannel).filter(takesPosts)) ??
      agents.find((agent) => doesPromotion(agent, settings)) ??
      agents[0],
  );

/** Lets this agent alone write for a channel; nobody without one. It works for the channel's project from then on. */
export async function setWriter(channel: Pick<Channel, "id" | "projectId">, agentId?: string): Promise<void> {
  for (const { id, publishChannels } of workspace.get().agents) {
    if (id !== agentId && !publishChannels?.includes(channel.id)) continue;
    await changeAgent(id, (agent) => {
      const others = (agent.publishChannels ?? []).filter((one) => one !== channel.id);
      if (id !== agentId) return { publishChannels: others };
      return { publishChannels: [...others, channel.id], projects: withProject(agent, channel.projectId || "") };
    });
  }
}
