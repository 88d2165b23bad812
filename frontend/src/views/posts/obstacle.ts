import { type Channel, type ServiceAccount, signInOf } from "../../bridge/channels";
import { t } from "../../texts";

/** Why an approved post has to wait though its time has come. */
export function obstacleOf(channel: Channel | undefined, accounts: readonly ServiceAccount[]): string | undefined {
  if (!channel) return t("Its channel was removed.", "Jeho kanál už tu není.");
  if (signInOf(channel, accounts) === 0)
    return t("It has to wait until you sign in again.", "Bude čekat, než se znovu přihlásíte.");
  if (!channel.enabled) return t("It has to wait: its channel is paused.", "Bude čekat: jeho kanál je pozastavený.");
  return undefined;
}

/** Nothing is sent while the computer is offline; what is due then goes out later. */
export const waitsForNetwork = (time: Date) => !navigator.onLine && time.getTime() <= Date.now();
