import { writeStorage, storageKey, readStorage } from "./api/device";

const name = storageKey("tavrel-seen");

type Seen = { since: number; chats: Record<string, number> };

/**
 * Returns, for each agent, the time of the latest activity in its chat that this phone has shown. Everything before the
 * first use of the phone counts as seen.
 */
function load(): Seen {
  try {
    const seen = JSON.parse(readStorage(name) ?? "");
    if (seen.chats) return seen;
  } catch {
    // This is the first use.
  }
  const seen = { since: Date.now() / 1000, chats: {} };
  writeStorage(name, JSON.stringify(seen));
  return seen;
}

export const isUnread = (agent: string, at: number) => {
  const { since, chats } = load();
  return at > Math.max(since, chats[agent] ?? 0);
};

export function markAsSeen(agent: string, at: number) {
  const seen = load();
  if (seen.chats[agent] !== at) writeStorage(name, JSON.stringify({ ...seen, chats: { ...seen.chats, [agent]: at } }));
}
