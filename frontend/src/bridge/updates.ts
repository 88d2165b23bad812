import { call } from "./call";
import { createStore } from "./store";

export interface Update {
  version: string;
  notes: string;
  notesByLanguage: Record<string, unknown> | null;
}

/** A newer version found by the last check; null if there is none, undefined before the first check. */
export const availableUpdate = createStore<Update | null | undefined>(undefined);

export async function checkForUpdate() {
  availableUpdate.set((await call("update_check")) as Update | null);
}

const day = 86_400_000;

/**
 * Checks for updates once a day. Errors are ignored, since this copy may not update itself and the network may be down.
 */
export function checkForUpdatesDaily(): () => void {
  const check = () => void checkForUpdate().catch(() => undefined);
  const first = setTimeout(check, 60_000);
  const daily = setInterval(check, day);
  return () => {
    clearTimeout(first);
    clearInterval(daily);
  };
}
