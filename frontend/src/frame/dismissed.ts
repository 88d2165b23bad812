import { createStore } from "../bridge/store";

const key = "tavrel:dismissedAlerts";
const most = 50;

function read(): string[] {
  try {
    const ids: unknown = JSON.parse(localStorage.getItem(key) ?? "[]");
    return Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : [];
  } catch {
    return [];
  }
}

/** Notices that the person has put away, also before the last start. */
export const dismissed = createStore<readonly string[]>(read());

export function dismiss(id: string) {
  dismissed.set((ids) => [...ids, id].slice(-most));
  try {
    localStorage.setItem(key, JSON.stringify(dismissed.get()));
  } catch {
    // Then it is put away until the next start.
  }
}
