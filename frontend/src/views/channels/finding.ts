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

/** An account to which a way has led. Nothing can be posted there until the person has said that it's theirs. */
export interface Found {
  platform: string;
  /** As the service tells it. */
  name: string;
  /** The user's first project, created while connecting this account. Its writer joins it. */
  firstProject?: string;
  /** Keeps it; gives what takes posts from now on, or the account with the photos. */
  accept: (privacy?: string) => Promise<Channel | ServiceAccount>;
  refuse: () => Promise<unknown>;
}

export interface Search {
  way: Way;
  /** What the person has put into the fields of the last step. */
  values: Record<string, string>;
  projectId: string;
  /** Where a connection is made anew. */
  before?: Channel | ServiceAccount;
  stop: AbortSignal;
}

const longestName = 80;

/** Agents call channels by their names, so each has its own. */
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

/** Those tell how posts did, to agents that work for their project. */
const tellsFigures = (platform: string) => platform === "facebook" || platform === "instagram";

/** Agents reach a channel without a project from every chat; whoever has several projects keeps them apart. */
const newChannel = (platform: string, projectId: string): Partial<Channel> => ({
  id: `publish-channel:${crypto.randomUUID()}`,
  platform,
  name: networkNames[platform],
  mode: "approve",
  dailyLimit: 3,
  projectId: tellsFigures(platform) || workspace.get().projects.length > 1 ? projectId : "",
});

/** To ask whose key it is, the channel has to be stored. It is switched off meanwhile. */
async function findByKey(
  platform: string,
  credentials: Record<string, string>,
  projectId: string,
  before?: Channel,
): Promise<Found> {
  const asked = { ...newChannel(platform, projectId), credentials, enabled: false, unconfirmed: true };
  const { id } = await saveChannel(asked);
  try {
    // Nobody is asked about a community, and agents call it by its name.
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
    await removeChannel(id);
    throw problem;
  }
}

/** Removes what was stored for somebody who then went away without a yes or a no. */
export async function clearUp(): Promise<void> {
  const channels = workspace.get().settings.filter(isChannel);
  for (const { id } of channels.filter(({ unconfirmed }) => unconfirmed === true)) await removeChannel(id);
}

/** Somebody's accounts at one service all have the same name: their addresses tell them apart. */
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
    // A name that the person has given stays; that of an account goes with it.
    const isNamed = channel && account && channel.name !== nameOf(account);
    const kept = isNamed ? channel.name : way.platforms.length > 0 ? freeName(name, service, channel?.id) : name;
    // A folder that was chosen stays chosen only as long as its account is not saved anew.
    if (checked.name !== kept) {
      await saveAccount({
        ...checked,
        name: kept,
        projectId: checked.projectId || projectId, // the one that it had may be gone
        clientSecret: checked.hasClientSecret ? "saved" : "",
      });
      await checkAccount(id); // what is saved anew no longer knows whose it is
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

/** The others that go to the same Page. They have its key, too. */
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
      // A sibling that can't be reached stays as it was, and says so.
      const one = await (channel === known ? finding : finding.catch(() => undefined));
      if (one) found.push(one);
    }
  return found;
}

/** Asks whose account it is; nothing is posted. Gives none when the person has changed their mind in the browser. */
export async function findAccounts(search: Search): Promise<Found[]> {
  await clearUp();
  // A paste often brings a space or a line end along.
  const values = Object.fromEntries(Object.entries(search.values).map(([name, value]) => [name, value.trim()]));
  return { key: findWithKey, account: findAccount, channel: findChannel }[search.way.kind]({ ...search, values });
}
