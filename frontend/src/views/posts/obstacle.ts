import { type Channel, type ServiceAccount, signInOf } from "../../bridge/channels";
import { obstacleIn } from "../../parts/sending";

/** Why an approved post has to wait though its time has come. */
export const obstacleOf = (channel: Channel | undefined, accounts: readonly ServiceAccount[]) =>
  obstacleIn(channel && { ...channel, signedOut: signInOf(channel, accounts) === 0 });

/** Nothing is sent while the computer is offline; what is due then goes out later. */
export const waitsForNetwork = (time: Date) => !navigator.onLine && time.getTime() <= Date.now();
