import { call } from "./call";
import { createStore } from "./store";

export interface Update {
  version: string;
  notes: string;
  notesByLanguage: Record<string, unknown> | null;
}

/** A newer version that the last look found; null when there was none, undefined before. */
export const update = createStore<Update | null | undefined>(undefined);

export async function lookForUpdate() {
  update.set((await call("update_check")) as Update | null);
}

const day = 86_400_000;

/** Looks once a day, without a word where this Tavrel doesn't update itself or the network is away. */
export function followUpdates(): () => void {
  const look = () => void lookForUpdate().catch(() => undefined);
  const first = setTimeout(look, 60_000);
  const daily = setInterval(look, day);
  return () => {
    clearTimeout(first);
    clearInterval(daily);
  };
}
