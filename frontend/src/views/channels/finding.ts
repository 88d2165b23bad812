import { Refusal } from "../../bridge/call";
import {
  type Channel,
  type ServiceAccount,
  communityOf,
  isAccount,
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
} from "../../bridge/services";
import { workspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { readPages } from "./pages";
import type { Way } from "./ways";

/** An account that was found for a connection. Nothing can be posted there until the user confirms it. */
export interface Found {
  platform: string;
  /** Name of the account at the service. */
  name: string;
  /** Keeps the account. Returns its channel for posts, or the account itself if it is for photos. */
  accept: (privacy?: string) => Promise<Channel | ServiceAccount>;
  refuse: () => Promise<unknown>;
}

export interface Search {
  way: Way;
  /** The values that the user has entered in the last step. */
  values: Record<string, string>;
  projectId: string;
  /** The existing connection, if the user connects it again. */
  before?: Channel | ServiceAccount;
  stop: AbortSignal;
}

const longestName = 80;

/** Returns a name that no other channel has, since agents refer to channels by name. */
export function ownName(name: string, platform: string, taken: readonly string[]): string {
  const network = networkNames[platform] ?? platform;
  let wanted = name.trim() || network;
  while (new TextEncoder().encode(wanted).length > longestName - 20) wanted = [...wanted].slice(0, -1).join("");
  const names = [wanted, `${wanted} (${network})`];
  return names.find((one) => !taken.includes(one)) ?? `${wanted} (${network} ${taken.length + 1})`;
}

export const freeName = (name: string, platform: string, own?: string) =>
  ownName(
    name,
    platform,
    workspace
      .get()
      .settings.filter(isChannel)
      .filter(({ id, unconfirmed }) => id !== own && unconfirmed !== true)
      .map((channel) => channel.name),
  );

/** Whether the platform has statistics of posts. Agents that work for the channel's project can read them. */
const tellsFigures = (platform: string) => platform === "facebook" || platform === "instagram";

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
  projectId: tellsFigures(platform) || workspace.get().projects.length > 1 ? projectId : "",
});

/** Finds the account to which a key belongs. The channel has to be stored for this, so it is disabled meanwhile. */
async function findByKey(
  platform: string,
  credentials: Record<string, string>,
  projectId: string,
  before?: Channel,
): Promise<Found> {
  const asked = { ...newChannel(platform, projectId), credentials, enabled: false, unconfirmed: true };
  const { id } = await saveChannel(asked);
  try {
    // The name of a community is known without a request, and agents refer to it by that.
    const name = platform === "reddit" ? `r/${communityOf(credentials)}` : await testChannel(id);
    const accept = async () => {
      if (before) await removeChannel(id);
      const { unconfirmed, ...kept } = asked;
      return saveChannel({
        ...kept,
        name: freeName(name, platform),
        enabled: true,
        ...before,
        credentials,
        signedOut: undefined,
      });
    };
    return { platform, name, accept, refuse: () => removeChannel(id) };
  } catch (problem) {
    const isRefused = workspace
      .get()
      .settings.filter(isChannel)
      .find((one) => one.id === id)?.signedOut;
    await removeChannel(id);
    throw isRefused ? new Refusal("The service refused this key") : problem;
  }
}

/** Removes channels that were stored by an interrupted connection and neither confirmed nor refused. */
export async function clearUp(): Promise<void> {
  const channels = workspace.get().settings.filter(isChannel);
  for (const { id } of channels.filter(({ unconfirmed }) => unconfirmed === true)) await removeChannel(id);
}

/** Returns the email address if possible, since all accounts of a user at a service have the same name. */
const nameOf = ({ identity = {}, name }: ServiceAccount) =>
  identity.email || identity.mail || identity.name || identity.displayName || name;

async function findAccount({ way, values, projectId, before, stop }: Search): Promise<Found[]> {
  const service = way.id;
  const account = before && isAccount(before) ? before : undefined;
  const { clientId = "", clientSecret = "" } = values;
  const isSame =
    account?.clientId === clientId && (clientSecret === "saved" || (!clientSecret && !account.hasClientSecret));
  const { id } = isSame
    ? account
    : await saveAccount({
        id: account?.id,
        service,
        name: account?.name ?? way.name,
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
    const kept = isNamed ? channel.name : way.platforms.length > 0 ? freeName(name, service, channel?.id) : name;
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
    return way.platforms.length > 0 ? createChannel(id, privacy) : checked;
  };
  return [{ platform: service, name, accept, refuse: () => disconnectAccount(id) }];
}

async function findChannel({ way, values, projectId, before, stop }: Search): Promise<Found[]> {
  const known = before && isChannel(before) ? before : undefined;
  const asked = {
    ...(known ?? newChannel(way.id, projectId)),
    unconfirmed: known ? ("again" as const) : true,
    credentials: values,
    enabled: false,
  };
  if (!(await signInToChannel(asked, stop))) return [];
  const id = asked.id!;
  const name = way.id === "tiktok" ? way.name : await testChannel(id);
  const accept = async () => {
    const { unconfirmed, ...stored } = workspace
      .get()
      .settings.filter(isChannel)
      .find((one) => one.id === id)!;
    const isNamed = known && !known.name.startsWith("@");
    return saveChannel({ ...stored, name: isNamed ? known.name : freeName(name, way.id, id), enabled: true });
  };
  return [{ platform: way.id, name, accept, refuse: () => (known ? Promise.resolve() : removeChannel(id)) }];
}

/** Returns the other channels of the same Page, which share its key. */
const siblingsOf = ({ id, credentials: { pageId } }: Channel) =>
  workspace
    .get()
    .settings.filter(isChannel)
    .filter((one) => one.id !== id && one.unconfirmed !== true && one.credentials.pageId === pageId);

async function findWithKey({ way, values, projectId, before }: Search): Promise<Found[]> {
  const known = before && isChannel(before) ? { ...before, enabled: true } : undefined;
  if (way.id !== "meta") return [await findByKey(way.id, values, projectId, known)];
  const pages = readPages(values.answer ?? "");
  const keysOf = (channel?: Channel) =>
    pages.filter(
      ({ platform, credentials }) =>
        !channel || (channel.platform === platform && channel.credentials.pageId === credentials.pageId),
    );
  if (keysOf(known).length === 0)
    throw new Refusal(
      t(
        "There is no key in this. Copy the whole answer, from its first line to the last.",
        "Klíč v tom není. Zkopírujte celou odpověď, od prvního řádku do posledního.",
      ),
    );
  const found: Found[] = [];
  for (const channel of known ? [known, ...siblingsOf(known)] : [undefined])
    for (const { platform, credentials } of keysOf(channel)) {
      const finding = findByKey(platform, credentials, projectId, channel);
      // A sibling that can't be reached stays as it was, and its own entry shows the problem.
      const one = await (channel === known ? finding : finding.catch(() => undefined));
      if (one) found.push(one);
    }
  return found;
}

/** Finds the accounts of a connection without posting anything. Empty if the user has canceled in the browser. */
export async function findAccounts(search: Search): Promise<Found[]> {
  await clearUp();
  // Pasted text often includes a space or a line break.
  const values = Object.fromEntries(Object.entries(search.values).map(([name, value]) => [name, value.trim()]));
  return { key: findWithKey, account: findAccount, channel: findChannel }[search.way.kind]({ ...search, values });
}
