import { away, get, readJson } from "./computer";
import { pair } from "./device";

/** A relay is asked less and less often, the plain way always soon. */
const pauseWhileAway = (tries: number) => (pair ? Math.min(30, 2 ** tries) * 1000 : 3000);

/** As the computer does it, so that it can tell whether this still holds: the length, and a sum of 32 bits. */
export function markOf(bytes: Uint8Array): string {
  let sum = 0x811c9dc5;
  for (const byte of bytes) sum = Math.imul(sum ^ byte, 0x01000193);
  return `${bytes.length}-${(sum >>> 0).toString(16).padStart(8, "0")}`;
}

const others = new Set<() => void>();

/** The person has done something: whoever asks now and then does so at once. */
export const askAgain = () => others.forEach((ask) => ask());

window.addEventListener("online", askAgain);
document.addEventListener("visibilitychange", () => document.hidden || askAgain());

/**
 * Asks again and again while somebody looks at the page. What has not changed comes as next to nothing, and is not taken
 * anew; of the rest only the members that are new come, with `since`. Ends with the returned function.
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
