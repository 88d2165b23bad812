import { type Store, createStore } from "../../bridge/store";

/** What this phone keeps. A browser may refuse to keep anything: then it lasts as long as the page. */
const kept = new Map<string, string>();

export function read(name: string): string | undefined {
  try {
    return localStorage.getItem(name) ?? kept.get(name);
  } catch {
    return kept.get(name);
  }
}

export function keep(name: string, text: string | undefined) {
  if (text === undefined) kept.delete(name);
  else kept.set(name, text);
  try {
    if (text === undefined) localStorage.removeItem(name);
    else localStorage.setItem(name, text);
  } catch {
    // It stays in memory.
  }
}

/** The address names the computer when the page comes from a relay, which hands out the pages of many. */
const relayed = /\/p\/([\w-]{22,64})\/$/.exec(location.pathname);
const marks = new URLSearchParams(location.hash.slice(1));

export const pair = relayed?.[1];
/** From the link in the picture that was scanned. Whoever scans another one begins anew. */
const givenCode = marks.get("pair") ?? "";
window.addEventListener("hashchange", () => location.reload());
export const givenLanguage = marks.get("lang") ?? new URLSearchParams(location.search).get("lang") ?? undefined;

/** The same for all that belongs to one computer. */
export const ownName = (name: string) => (pair ? `${name}:${pair}` : name);

/** What this phone keeps of one kind. The page may be open twice. */
export function keptStore<Value>(kind: string, atFirst: Value): Store<Value> {
  const name = ownName(kind);
  const load = (): Value => JSON.parse(read(name) ?? "null") ?? atFirst;
  const store = createStore(load());
  window.addEventListener("storage", ({ key }) => key === name && store.set(load()));
  const set: typeof store.set = (next) => {
    store.set(next);
    keep(name, JSON.stringify(store.get()));
  };
  return { ...store, set };
}

/** Only who has it can talk to the computer through a relay. An address may lose its end on the way to a bookmark. */
const keyName = ownName("tavrel-key");
if (pair && marks.get("k")) keep(keyName, marks.get("k")!);
export const computerKey = (pair && read(keyName)) || "";

const tokenName = ownName("tavrel-token");

/** By which the computer knows this phone, or why it has none. */
export const device = createStore<{ token?: string; wasRemoved?: boolean }>({ token: read(tokenName) });

const usedName = ownName("tavrel-used");

/** The code of the link, which stays in the address when it was used. */
export const freshCode = () => (givenCode === read(usedName) ? "" : givenCode);

export function connected(token: string) {
  keep(usedName, givenCode);
  keep(tokenName, token);
  device.set({ token });
}

export function shutOut() {
  keep(tokenName, undefined);
  device.set({ wasRemoved: true });
}

export const isIPhone =
  /iPhone|iPad/.test(navigator.userAgent) || (/Mac/.test(navigator.userAgent) && "ontouchend" in window);
export const isOnHomeScreen =
  matchMedia("(display-mode: standalone)").matches || (navigator as { standalone?: boolean }).standalone === true;

/** The computer's list of phones shows this. Its page says the Czech words anew. */
export function nameOfDevice(): string {
  const agent = navigator.userAgent;
  const kind = /iPad/.test(agent) || (isIPhone && !/iPhone/.test(agent)) ? "iPad" : /iPhone|Android/.exec(agent)?.[0];
  const browser = /Firefox|FxiOS/.test(agent)
    ? "Firefox"
    : /Edg/.test(agent)
      ? "Edge"
      : /Chrome|CriOS/.test(agent)
        ? "Chrome"
        : "Safari";
  const isTailscale = location.hostname.startsWith("100.") || location.hostname.endsWith(".ts.net");
  const way = pair ? "server Tavrel" : isTailscale ? "Tailscale" : "Wi-Fi";
  return [kind ?? "Telefon", isOnHomeScreen ? "ikona" : browser, way].join(" · ");
}
