import { type Store, createStore } from "../../bridge/store";

/** Copies of the stored values, used if the browser refuses to store anything. They last as long as the page. */
const fallbackStorage = new Map<string, string>();

export function readStorage(name: string): string | undefined {
  try {
    return localStorage.getItem(name) ?? fallbackStorage.get(name);
  } catch {
    return fallbackStorage.get(name);
  }
}

export function writeStorage(name: string, text: string | undefined) {
  if (text === undefined) fallbackStorage.delete(name);
  else fallbackStorage.set(name, text);
  try {
    if (text === undefined) localStorage.removeItem(name);
    else localStorage.setItem(name, text);
  } catch {
    // `fallbackStorage` still has the change.
  }
}

/**
 * The address contains an id of the computer if the page comes from a relay, which serves the pages of many computers.
 */
const relayed = /\/p\/([\w-]{22,64})\/$/.exec(location.pathname);
const linkParameters = new URLSearchParams(location.hash.slice(1));

export const pairId = relayed?.[1];
/** Pairing code from the scanned link. Another scanned link reloads the page. */
const givenCode = linkParameters.get("pair") ?? "";
window.addEventListener("hashchange", () => location.reload());
export const givenLanguage =
  linkParameters.get("lang") ?? new URLSearchParams(location.search).get("lang") ?? undefined;

/** Returns a storage key that is different for each computer. */
export const storageKey = (name: string) => (pairId ? `${name}:${pairId}` : name);

/** Returns a store that is saved on this phone under `kind`, and kept in sync if the page is open twice. */
export function createPersistentStore<Value>(kind: string, atFirst: Value): Store<Value> {
  const name = storageKey(kind);
  const load = (): Value => JSON.parse(readStorage(name) ?? "null") ?? atFirst;
  const store = createStore(load());
  window.addEventListener("storage", ({ key }) => key === name && store.set(load()));
  const set: typeof store.set = (next) => {
    store.set(next);
    writeStorage(name, JSON.stringify(store.get()));
  };
  return { ...store, set };
}

/**
 * Key of the computer, without which nobody can talk to it through a relay. It is stored, because a bookmark can lose
 * the end of the address.
 */
const keyName = storageKey("tavrel-key");
if (pairId && linkParameters.get("k")) writeStorage(keyName, linkParameters.get("k")!);
export const computerKey = (pairId && readStorage(keyName)) || "";

const tokenName = storageKey("tavrel-token");

/** The token that identifies this phone to the computer, or that the phone was removed. */
export const device = createStore<{ token?: string; wasRemoved?: boolean }>({ token: readStorage(tokenName) });

const usedName = storageKey("tavrel-used");

/** Returns the code of the link, empty if it was used. A used code stays in the address. */
export const unusedCode = () => (givenCode === readStorage(usedName) ? "" : givenCode);

export function saveToken(token: string) {
  writeStorage(usedName, givenCode);
  writeStorage(tokenName, token);
  device.set({ token });
}

export function markAsRemoved() {
  writeStorage(tokenName, undefined);
  device.set({ wasRemoved: true });
}

export const isIPhone =
  /iPhone|iPad/.test(navigator.userAgent) || (/Mac/.test(navigator.userAgent) && "ontouchend" in window);
export const isOnHomeScreen =
  matchMedia("(display-mode: standalone)").matches || (navigator as { standalone?: boolean }).standalone === true;

/** Returns the phone's name for the list on the computer, which translates the Czech words. */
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
  const connection = pairId ? "server Tavrel" : isTailscale ? "Tailscale" : "Wi-Fi";
  return [kind ?? "Telefon", isOnHomeScreen ? "ikona" : browser, connection].join(" · ");
}
