import { type Channel, type ServiceAccount, signInOf } from "../../bridge/channels";
import { obstacleIn } from "../../parts/sending";

/** Returns why an approved post can't be sent although it is due, undefined if it can. */
export const obstacleOf = (channel: Channel | undefined, accounts: readonly ServiceAccount[]) =>
  obstacleIn(channel && { ...channel, signedOut: signInOf(channel, accounts) === 0 });

/** Whether the post is due but has to wait until the computer is online. */
export const waitsForNetwork = (time: Date) => !navigator.onLine && time.getTime() <= Date.now();
