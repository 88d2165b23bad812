import { type Channel, type ServiceAccount, signInExpiry } from "../../bridge/channels";
import { channelBlocker } from "../../components/publishTime";

/** Returns why an approved post can't be sent although it is due, undefined if it can. */
export const blockerOf = (channel: Channel | undefined, accounts: readonly ServiceAccount[]) =>
  channelBlocker(channel && { ...channel, signedOut: signInExpiry(channel, accounts) === 0 });

/** Whether the post is due but has to wait until the computer is online. */
export const waitsForNetwork = (time: Date) => !navigator.onLine && time.getTime() <= Date.now();
