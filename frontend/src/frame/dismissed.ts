import { createStore } from "../bridge/store";

const key = "tavrel:dismissedAlerts";
const maxDismissed = 50;

function read(): string[] {
  try {
    const ids: unknown = JSON.parse(localStorage.getItem(key) ?? "[]");
    return Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : [];
  } catch {
    return [];
  }
}

/** Ids of the notices that the user has dismissed, including those from earlier starts. */
export const dismissed = createStore<readonly string[]>(read());

export function dismiss(id: string) {
  dismissed.set((ids) => [...ids, id].slice(-maxDismissed));
  try {
    localStorage.setItem(key, JSON.stringify(dismissed.get()));
  } catch {
    // The notice is then dismissed only until the next start.
  }
}
