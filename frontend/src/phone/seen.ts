import { keep, ownName, read } from "./talk/device";

const name = ownName("tavrel-seen");

type Seen = { since: number; chats: Record<string, number> };

/**
 * Returns, for each agent, the time of the latest activity in its chat that this phone has shown. Everything before the
 * first use of the phone counts as seen.
 */
function load(): Seen {
  try {
    const seen = JSON.parse(read(name) ?? "");
    if (seen.chats) return seen;
  } catch {
    // This is the first use.
  }
  const seen = { since: Date.now() / 1000, chats: {} };
  keep(name, JSON.stringify(seen));
  return seen;
}

export const isNew = (agent: string, at: number) => {
  const { since, chats } = load();
  return at > Math.max(since, chats[agent] ?? 0);
};

export function noteSeen(agent: string, at: number) {
  const seen = load();
  if (seen.chats[agent] !== at) keep(name, JSON.stringify({ ...seen, chats: { ...seen.chats, [agent]: at } }));
}
