import { call } from "./call";
import { withProject } from "./membership";
import { isPromotionAgent } from "./promotion";
import type { Agent, Setting } from "./records";
import { changeAgent, refreshWorkspace, useWorkspace, workspace } from "./workspace";

/** A destination for posts: an account, a page or a mailbox of one network. */
export interface Channel extends Setting {
  name: string;
  platform: string;
  /** "auto": posts by the channel's agents are published without approval. */
  mode: "approve" | "auto";
  enabled: boolean;
  /** Maximum number of posts in 24 hours. */
  dailyLimit: number;
  /** Earliest time for publishing, such as "09:00". Posts for which the user chose a time ignore it. */
  sendTime?: string;
  projectId?: string;
  /** Secrets are replaced with "saved". */
  credentials: Record<string, string>;
  /**
   * The user has not confirmed whose account it is; the channel is stored only to ask the network for that. "again":
   * the user had confirmed an earlier sign-in.
   */
  unconfirmed?: boolean | "again";
  /** The network has ended the sign-in. */
  signedOut?: boolean;
}

/** An account at another service that the user has signed in to, through an app that they registered there. */
export interface ServiceAccount extends Setting {
  service: string;
  name: string;
  clientId: string;
  hasClientSecret: boolean;
  projectId: string;
  /** Changes with the account's settings and sign-in. Approvals for another revision are no longer valid. */
  revision: string;
  status: "authorized" | "not-connected";
  /** When the sign-in expires. Only for accounts that can't renew it by themselves. */
  signInEndsAt?: number;
  /** The chosen folder, for services that store photos. */
  rootId?: string;
  driveId?: string;
  folderName?: string;
  identity?: Partial<Record<"name" | "displayName" | "email" | "mail" | "sub", string>>;
}

/** Whether the channel saves messages as drafts in the user's mailbox instead of sending them. */
export const savesAsDraft = ({ platform }: Pick<Channel, "platform">) => platform === "gmail" || platform === "outlook";

/** Whether the user has to publish the channel's posts manually. */
export const isPublishedManually = ({ platform, credentials }: Channel) =>
  platform === "reddit" && !credentials.clientId;

/** Returns the name of the subreddit without "r/", such as "cooking". */
export const subredditOf = (credentials: Channel["credentials"]) =>
  (credentials.subreddit ?? "").replace(/^(r\/)+/, "");

export const isServiceAccount = (setting: Setting): setting is ServiceAccount => setting.kind === "promotion-account";
export const isChannel = (setting: Setting): setting is Channel => setting.kind === "publish-channel";

/** Returns all channels that the user has confirmed, including mailboxes. */
export const useChannels = (): Channel[] =>
  useWorkspace(({ settings }) => settings.filter(isChannel).filter(({ unconfirmed }) => unconfirmed !== true));

export const useServiceAccounts = (): ServiceAccount[] =>
  useWorkspace(({ settings }) => settings.filter(isServiceAccount));

/**
 * Returns when the channel's sign-in expires, in seconds. 0 if a new sign-in is needed, undefined if it doesn't expire.
 */
export function signInExpiry(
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

const publishAction = <Answer>(action: string, payload: object) =>
  call("publish_action", { action, payload }) as Promise<Answer>;

export async function saveChannel(value: Partial<Channel>): Promise<Channel> {
  const saved = await publishAction<Channel>("saveChannel", { value });
  await refreshWorkspace();
  return saved;
}

/**
 * Asks the network whose account it is, without publishing anything. Updates whether the channel's sign-in is valid.
 */
export const testChannel = async (id: string) =>
  (await publishAction<{ account: string }>("testChannel", { id }).finally(refreshWorkspace)).account;

export async function removeChannel(id: string): Promise<void> {
  await publishAction("deleteChannel", { id });
  await refreshWorkspace();
}

export const writesFor = ({ publishChannels = [] }: Agent, channels: readonly Channel[]) =>
  channels.some(({ id }) => publishChannels.includes(id));

/** Whether the channel takes posts. Mailboxes that agents read don't. */
export const acceptsPosts = ({ platform }: Pick<Channel, "platform">) => platform !== "email";

const findWriter = (agents: readonly Agent[], channels: readonly Channel[]) =>
  agents.find((agent) => writesFor(agent, channels));

/** Returns the channels for posts about a project, and an agent that writes for them. */
export function useProjectChannels(project: string) {
  const channels = useChannels().filter(
    (channel) => acceptsPosts(channel) && (!channel.projectId || channel.projectId === project),
  );
  return { channels, writer: useWorkspace(({ agents }) => findWriter(agents, channels)) };
}

/**
 * Returns the agent to ask about posts: one that writes for a channel, else one that works with photos and videos, else
 * the first one.
 */
export const useDefaultPromotionAgent = (): Agent | undefined =>
  useWorkspace(
    ({ agents, settings }) =>
      findWriter(agents, settings.filter(isChannel).filter(acceptsPosts)) ??
      agents.find((agent) => isPromotionAgent(agent, settings)) ??
      agents[0],
  );

/**
 * Makes an agent the only one that writes for a channel. Without `agentId`, none does. The agent joins the channel's
 * project, or the only project there is: it has no access to photos in chats without a project.
 */
export async function setWriter(channel: Pick<Channel, "id" | "projectId">, agentId?: string): Promise<void> {
  const { agents, projects } = workspace.get();
  const projectId = channel.projectId || (projects.length === 1 ? projects[0]!.id : "");
  for (const { id, publishChannels } of agents) {
    if (id !== agentId && !publishChannels?.includes(channel.id)) continue;
    await changeAgent(id, (agent) => {
      const others = (agent.publishChannels ?? []).filter((one) => one !== channel.id);
      if (id !== agentId) return { publishChannels: others };
      return { publishChannels: [...others, channel.id], projects: withProject(agent, projectId) };
    });
  }
}
