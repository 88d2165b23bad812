import { BackendError } from "../../bridge/call";
import {
  type Channel,
  type ServiceAccount,
  subredditOf,
  isServiceAccount,
  isChannel,
  removeChannel,
  saveChannel,
  testChannel,
} from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import {
  checkAccount,
  createChannel,
  disconnectAccount,
  saveAccount,
  signInToAccount,
  signInToChannel,
} from "../../bridge/serviceAccounts";
import { workspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { readMetaPages } from "./metaPages";
import type { ConnectionMethod } from "./connectionMethods";

/** An account that was found for a connection. Nothing can be posted there until the user confirms it. */
export interface FoundAccount {
  platform: string;
  /** Name of the account at the service. */
  name: string;
  /** Keeps the account. Returns its channel for posts, or the account itself if it is for photos. */
  accept: (privacy?: string) => Promise<Channel | ServiceAccount>;
  reject: () => Promise<unknown>;
}

export interface Search {
  method: ConnectionMethod;
  /** The values that the user has entered in the last step. */
  values: Record<string, string>;
  projectId: string;
  /** The existing connection, if the user connects it again. */
  existing?: Channel | ServiceAccount;
  stop: AbortSignal;
}

const maxNameLength = 80;

/** Returns a name that no other channel has, since agents refer to channels by name. */
export function uniqueName(name: string, platform: string, taken: readonly string[]): string {
  const network = networkNames[platform] ?? platform;
  let wanted = name.trim() || network;
  while (new TextEncoder().encode(wanted).length > maxNameLength - 20) wanted = [...wanted].slice(0, -1).join("");
  const names = [wanted, `${wanted} (${network})`];
  return names.find((one) => !taken.includes(one)) ?? `${wanted} (${network} ${taken.length + 1})`;
}

export const unusedName = (name: string, platform: string, own?: string) =>
  uniqueName(
    name,
    platform,
    workspace
      .get()
      .settings.filter(isChannel)
      .filter(({ id, unconfirmed }) => id !== own && unconfirmed !== true)
      .map((channel) => channel.name),
  );

/** Whether the platform has statistics of posts. Agents that work for the channel's project can read them. */
const hasStatistics = (platform: string) => platform === "facebook" || platform === "instagram";

/**
 * Returns the settings of a new channel. Agents can use a channel without a project in every chat; with several
 * projects, channels are kept apart.
 */
const newChannel = (platform: string, projectId: string): Partial<Channel> => ({
  id: `publish-channel:${crypto.randomUUID()}`,
  platform,
  name: networkNames[platform],
  mode: "approve",
  dailyLimit: 3,
  projectId: hasStatistics(platform) || workspace.get().projects.length > 1 ? projectId : "",
});

/** Finds the account to which a key belongs. The channel has to be stored for this, so it is disabled meanwhile. */
async function findAccountOfKey(
  platform: string,
  credentials: Record<string, string>,
  projectId: string,
  existing?: Channel,
): Promise<FoundAccount> {
  const draft = { ...newChannel(platform, projectId), credentials, enabled: false, unconfirmed: true };
  const { id } = await saveChannel(draft);
  try {
    // The name of a community is known without a request, and agents refer to it by that.
    const name = platform === "reddit" ? `r/${subredditOf(credentials)}` : await testChannel(id);
    const accept = async () => {
      if (existing) await removeChannel(id);
      const { unconfirmed, ...kept } = draft;
      return saveChannel({
        ...kept,
        name: unusedName(name, platform),
        enabled: true,
        ...existing,
        credentials,
        signedOut: undefined,
      });
    };
    return { platform, name, accept, reject: () => removeChannel(id) };
  } catch (problem) {
    const isRejected = workspace
      .get()
      .settings.filter(isChannel)
      .find((one) => one.id === id)?.signedOut;
    await removeChannel(id);
    throw isRejected ? new BackendError("The service refused this key") : problem;
  }
}

/** Removes channels that were stored by an interrupted connection and neither confirmed nor refused. */
export async function removeUnconfirmed(): Promise<void> {
  const channels = workspace.get().settings.filter(isChannel);
  for (const { id } of channels.filter(({ unconfirmed }) => unconfirmed === true)) await removeChannel(id);
}

/** Returns the email address if possible, since all accounts of a user at a service have the same name. */
const nameOf = ({ identity = {}, name }: ServiceAccount) =>
  identity.email || identity.mail || identity.name || identity.displayName || name;

async function findAccount({ method, values, projectId, existing, stop }: Search): Promise<FoundAccount[]> {
  const service = method.id;
  const account = existing && isServiceAccount(existing) ? existing : undefined;
  const { clientId = "", clientSecret = "" } = values;
  const isSame =
    account?.clientId === clientId && (clientSecret === "saved" || (!clientSecret && !account.hasClientSecret));
  const { id } = isSame
    ? account
    : await saveAccount({
        id: account?.id,
        service,
        name: account?.name ?? method.name,
        clientId,
        clientSecret,
        projectId,
      });
  if (!(await signInToAccount(id, stop))) return [];
  const checked = await checkAccount(id);
  const name = nameOf(checked);
  const channel = workspace
    .get()
    .settings.filter(isChannel)
    .find(({ credentials }) => credentials.connectionId === id);
  const accept = async (privacy?: string) => {
    // A name that the user has given is kept. One that came from the account is replaced.
    const isNamed = channel && account && channel.name !== nameOf(account);
    const kept = isNamed ? channel.name : method.platforms.length > 0 ? unusedName(name, service, channel?.id) : name;
    // Saves the account only if its name changes, since saving resets the chosen folder.
    if (checked.name !== kept) {
      await saveAccount({
        ...checked,
        name: kept,
        projectId: checked.projectId || projectId, // its earlier project may be deleted
        clientSecret: checked.hasClientSecret ? "saved" : "",
      });
      await checkAccount(id); // saving has removed its identity
    }
    return method.platforms.length > 0 ? createChannel(id, privacy) : checked;
  };
  return [{ platform: service, name, accept, reject: () => disconnectAccount(id) }];
}

async function findChannel({ method, values, projectId, existing, stop }: Search): Promise<FoundAccount[]> {
  const current = existing && isChannel(existing) ? existing : undefined;
  const draft = {
    ...(current ?? newChannel(method.id, projectId)),
    unconfirmed: current ? ("again" as const) : true,
    credentials: values,
    enabled: false,
  };
  if (!(await signInToChannel(draft, stop))) return [];
  const id = draft.id!;
  const name = method.id === "tiktok" ? method.name : await testChannel(id);
  const accept = async () => {
    const { unconfirmed, ...stored } = workspace
      .get()
      .settings.filter(isChannel)
      .find((one) => one.id === id)!;
    const isNamed = current && !current.name.startsWith("@");
    return saveChannel({ ...stored, name: isNamed ? current.name : unusedName(name, method.id, id), enabled: true });
  };
  return [{ platform: method.id, name, accept, reject: () => (current ? Promise.resolve() : removeChannel(id)) }];
}

/** Returns the other channels of the same Page, which share its key. */
const siblingsOf = ({ id, credentials: { pageId } }: Channel) =>
  workspace
    .get()
    .settings.filter(isChannel)
    .filter((one) => one.id !== id && one.unconfirmed !== true && one.credentials.pageId === pageId);

async function findAccountsByKey({ method, values, projectId, existing }: Search): Promise<FoundAccount[]> {
  const current = existing && isChannel(existing) ? { ...existing, enabled: true } : undefined;
  if (method.id !== "meta") return [await findAccountOfKey(method.id, values, projectId, current)];
  const pages = readMetaPages(values.answer ?? "");
  const keysOf = (channel?: Channel) =>
    pages.filter(
      ({ platform, credentials }) =>
        !channel || (channel.platform === platform && channel.credentials.pageId === credentials.pageId),
    );
  if (keysOf(current).length === 0)
    throw new BackendError(
      t(
        "There is no key in this. Copy the whole answer, from its first line to the last.",
        "Klíč v tom není. Zkopírujte celou odpověď, od prvního řádku do posledního.",
      ),
    );
  const found: FoundAccount[] = [];
  for (const channel of current ? [current, ...siblingsOf(current)] : [undefined])
    for (const { platform, credentials } of keysOf(channel)) {
      const finding = findAccountOfKey(platform, credentials, projectId, channel);
      // A sibling that can't be reached stays as it was, and its own entry shows the problem.
      const one = await (channel === current ? finding : finding.catch(() => undefined));
      if (one) found.push(one);
    }
  return found;
}

/** Finds the accounts of a connection without posting anything. Empty if the user has canceled in the browser. */
export async function findAccounts(search: Search): Promise<FoundAccount[]> {
  await removeUnconfirmed();
  // Pasted text often includes a space or a line break.
  const values = Object.fromEntries(Object.entries(search.values).map(([name, value]) => [name, value.trim()]));
  return { key: findAccountsByKey, account: findAccount, channel: findChannel }[search.method.kind]({
    ...search,
    values,
  });
}
