import { away, get, readJson } from "./computer";
import { pair } from "./device";

/**
 * Milliseconds until the next request while the computer is away. Through a relay, the pause grows up to 30 seconds.
 */
const pauseWhileAway = (tries: number) => (pair ? Math.min(30, 2 ** tries) * 1000 : 3000);

/**
 * Returns the length and the 32-bit FNV-1a hash of an answer. The computer calculates the same to tell whether the
 * answer is still up to date.
 */
export function markOf(bytes: Uint8Array): string {
  let sum = 0x811c9dc5;
  for (const byte of bytes) sum = Math.imul(sum ^ byte, 0x01000193);
  return `${bytes.length}-${(sum >>> 0).toString(16).padStart(8, "0")}`;
}

const others = new Set<() => void>();

/** Makes all polls ask immediately, for example after the user has changed something. */
export const askAgain = () => others.forEach((ask) => ask());

window.addEventListener("online", askAgain);
document.addEventListener("visibilitychange", () => document.hidden || askAgain());

/**
 * Polls an address while the page is visible. Unchanged data gives an almost empty answer, which is ignored. An answer
 * with `since` contains only the changed members. Returns a function that stops this.
 */
export function keepAsking<Value>(
  place: () => string,
  every: number,
  take: (value: Value) => void,
  onFailure: (problem: unknown) => void,
): () => void {
  let mark = "";
  let known: Value;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isAsking = false;
  let isWanted = false;
  let isOver = false;
  let tries = 0;
  const ask = async () => {
    clearTimeout(timer);
    isWanted = isAsking;
    if (isAsking || isOver || document.hidden) return;
    isAsking = true;
    try {
      const path = place();
      const answer = await get(`${path}${path.includes("?") ? "&" : "?"}have=${mark}`);
      if (isOver) return;
      if (answer.bytes.length > 2) {
        mark = markOf(answer.bytes);
        const news = readJson<Value & { since?: string }>(answer);
        known = news.since ? { ...known, ...news } : news;
        take(known);
      }
    } catch (problem) {
      if (!isOver) onFailure(problem);
    } finally {
      isAsking = false;
    }
    if (isOver) return;
    tries = away.get() ? tries + 1 : 0;
    if (isWanted) void ask();
    else timer = setTimeout(ask, tries ? pauseWhileAway(tries) : every);
  };
  others.add(ask);
  void ask();
  return () => {
    isOver = true;
    others.delete(ask);
    clearTimeout(timer);
  };
}
