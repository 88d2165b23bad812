import { call } from "./call";
import { createStore } from "./store";

export interface Update {
  version: string;
  notes: string;
  notesByLanguage: Record<string, unknown> | null;
}

/** A newer version found by the last check; null if there is none, undefined before the first check. */
export const update = createStore<Update | null | undefined>(undefined);

export async function lookForUpdate() {
  update.set((await call("update_check")) as Update | null);
}

const day = 86_400_000;

/**
 * Checks for updates once a day. Errors are ignored, since this copy may not update itself and the network may be down.
 */
export function followUpdates(): () => void {
  const look = () => void lookForUpdate().catch(() => undefined);
  const first = setTimeout(look, 60_000);
  const daily = setInterval(look, day);
  return () => {
    clearTimeout(first);
    clearInterval(daily);
  };
}
