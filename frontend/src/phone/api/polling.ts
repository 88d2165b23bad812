import { unreachable, get, readJson } from "./computer";
import { pairId } from "./device";

/**
 * Milliseconds until the next request while the computer is unreachable. Through a relay, the pause grows up to 30 seconds.
 */
const retryDelay = (tries: number) => (pairId ? Math.min(30, 2 ** tries) * 1000 : 3000);

/**
 * Returns the length and the 32-bit FNV-1a hash of an answer. The computer calculates the same to tell whether the
 * answer is still up to date.
 */
export function etagOf(bytes: Uint8Array): string {
  let sum = 0x811c9dc5;
  for (const byte of bytes) sum = Math.imul(sum ^ byte, 0x01000193);
  return `${bytes.length}-${(sum >>> 0).toString(16).padStart(8, "0")}`;
}

const polls = new Set<() => void>();

/** Makes all polls ask immediately, for example after the user has changed something. */
export const pollNow = () => polls.forEach((ask) => ask());

window.addEventListener("online", pollNow);
document.addEventListener("visibilitychange", () => document.hidden || pollNow());

/**
 * Polls an address while the page is visible. Unchanged data gives an almost empty answer, which is ignored. An answer
 * with `since` contains only the changed members. Returns a function that stops this.
 */
export function poll<Value>(
  getPath: () => string,
  interval: number,
  onValue: (value: Value) => void,
  onFailure: (problem: unknown) => void,
): () => void {
  let etag = "";
  let known: Value;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isPolling = false;
  let isPollPending = false;
  let isStopped = false;
  let tries = 0;
  const ask = async () => {
    clearTimeout(timer);
    isPollPending = isPolling;
    if (isPolling || isStopped || document.hidden) return;
    isPolling = true;
    try {
      const path = getPath();
      const answer = await get(`${path}${path.includes("?") ? "&" : "?"}have=${etag}`);
      if (isStopped) return;
      if (answer.bytes.length > 2) {
        etag = etagOf(answer.bytes);
        const update = readJson<Value & { since?: string }>(answer);
        known = update.since ? { ...known, ...update } : update;
        onValue(known);
      }
    } catch (problem) {
      if (!isStopped) onFailure(problem);
    } finally {
      isPolling = false;
    }
    if (isStopped) return;
    tries = unreachable.get() ? tries + 1 : 0;
    if (isPollPending) void ask();
    else timer = setTimeout(ask, tries ? retryDelay(tries) : interval);
  };
  polls.add(ask);
  void ask();
  return () => {
    isStopped = true;
    polls.delete(ask);
    clearTimeout(timer);
  };
}
