import { call, inWindow } from "./call";
import { createStore, useStore } from "./store";

/** Words and short lists that are kept as they stand. */
type PlainKey =
  | "lang"
  | "look"
  | "theme"
  | "iconSet"
  | "compactDock"
  | "advancedMode"
  | "dockScreens"
  | "dockScreensVersion"
  | "topBarPins"
  | "seenVersion";

/** What the front end keeps in a form of its own; the back end only stores it. */
export interface Kept {
  agents: unknown;
  review: unknown;
  accounts: unknown;
  appMode: unknown;
  /** Unsent texts by the place where they were written. */
  chatDrafts: Record<string, unknown>;
  activeAgent: string | null;
  /**
   * What the person has seen (see `news.ts`): of a chat the run whose answer they saw last, and when that
   * ended. Of the chats that aren't here only what ended after `since` is new.
   */
  conversations: { since: number; looked: Record<string, number>; runs?: Record<string, string> };
}

type StateKey = PlainKey | keyof Kept;
type Entries = Partial<Record<StateKey, string>>;
type Change = (current: string | undefined) => string;

const storagePrefix = "quarn:";
/** Needed before the back end answers, so that the first picture already has the right colours and language. */
const mirrored: readonly StateKey[] = ["lang", "look", "theme"];
const pause = 200;

/** What the page itself remembers. */
export function readLocal(): Entries {
  const entries: Entries = {};
  try {
    for (let index = 0; index < localStorage.length; index++) {
      const key = localStorage.key(index);
      if (key?.startsWith(storagePrefix))
        entries[key.slice(storagePrefix.length) as StateKey] = localStorage.getItem(key) ?? undefined;
    }
  } catch {
    // A page without storage starts with the defaults.
  }
  return entries;
}

function writeLocal(key: StateKey, value: string) {
  localStorage.setItem(storagePrefix + key, value);
}

export const interfaceState = createStore<Entries>(readLocal());

/** Set while something could not be saved; the text itself stays in the page and is tried again. */
export const savingProblem = createStore<unknown>(undefined);

let loaded = false;
let loading: Promise<void> | undefined;
let early: { key: StateKey; change: Change }[] = [];

async function load() {
  if (inWindow()) {
    const entries: Entries = await call("load_state");
    // What the person did before the answer came is done again on top of it, so neither side loses anything.
    for (const { key, change } of early) {
      entries[key] = change(entries[key]);
      unsaved.add(key);
    }
    interfaceState.set(entries);
    for (const key of mirrored) if (entries[key] !== undefined) mirror(key, entries[key]);
  } else {
    for (const { key } of early) unsaved.add(key);
  }
  early = [];
  loaded = true;
  if (unsaved.size > 0) schedule();
}

export function loadInterfaceState(): Promise<void> {
  if (loaded) return Promise.resolve();
  loading ??= load().finally(() => (loading = undefined));
  return loading;
}

function mirror(key: StateKey, value: string) {
  try {
    writeLocal(key, value);
  } catch {
    // Only the first picture of the next start depends on it.
  }
}

const unsaved = new Set<StateKey>();
let timer: ReturnType<typeof setTimeout> | undefined;
let sending: Promise<void> | undefined;

async function send() {
  await loadInterfaceState();
  // All at once: a page that ends has no time for one after the other.
  await Promise.all([...unsaved].map(saveNow));
}

async function saveNow(key: StateKey) {
  const value = interfaceState.get()[key];
  unsaved.delete(key);
  if (value === undefined) return;
  try {
    if (inWindow()) await call("save_entry", { key, value });
    else writeLocal(key, value);
  } catch (problem) {
    unsaved.add(key);
    throw problem;
  }
}

/** Saves everything at once; a page that goes away calls it. */
export function flushInterfaceState(): Promise<void> {
  clearTimeout(timer);
  timer = undefined;
  sending ??= send()
    .then(
      () => savingProblem.set(undefined),
      (problem) => savingProblem.set(problem),
    )
    .finally(() => {
      sending = undefined;
      if (unsaved.size > 0 && savingProblem.get() === undefined) schedule();
    });
  return sending;
}

function schedule() {
  timer ??= setTimeout(() => void flushInterfaceState(), pause);
}

function apply(key: StateKey, change: Change) {
  const before = interfaceState.get()[key];
  const value = change(before);
  if (loaded && value === before) return; // whoever leaves an empty field writes nothing
  interfaceState.set((entries) => ({ ...entries, [key]: value }));
  if (loaded) unsaved.add(key);
  else early.push({ key, change });
  if (inWindow() && mirrored.includes(key)) mirror(key, interfaceState.get()[key] ?? "");
  schedule();
}

export const savePlain = (key: PlainKey, value: string) => apply(key, () => value);

/** What each text was last read as: a draft is looked at with every key that is pressed. */
const read = new Map<keyof Kept, { text: string; value: unknown }>();

export function openKept<Key extends keyof Kept>(key: Key, text: string | undefined): Kept[Key] | undefined {
  if (text === undefined) return undefined;
  const known = read.get(key);
  if (known?.text === text) return known.value as Kept[Key];
  try {
    const { value } = JSON.parse(text) as { value: Kept[Key] };
    read.set(key, { text, value });
    return value;
  } catch {
    return undefined;
  }
}

/** Changes a kept value; the change is a function because the stored value may still be on its way. */
export function changeKept<Key extends keyof Kept>(key: Key, change: (current: Kept[Key] | undefined) => Kept[Key]) {
  apply(key, (current) => {
    const value = change(openKept(key, current));
    const text = JSON.stringify({ version: 1, value });
    read.set(key, { text, value });
    return text;
  });
}

export const usePlain = (key: PlainKey): string | undefined => useStore(interfaceState, (entries) => entries[key]);

export function useKept<Key extends keyof Kept>(key: Key): Kept[Key] | undefined {
  return openKept(
    key,
    useStore(interfaceState, (entries) => entries[key]),
  );
}

export function followPageEnd() {
  const flush = () => void flushInterfaceState();
  // The window closes as soon as its page has heard of it: what is sent now still arrives, later is too late.
  window.addEventListener("beforeunload", () => void send().catch(() => undefined));
  window.addEventListener("pagehide", flush);
  window.addEventListener("blur", flush);
  document.addEventListener("visibilitychange", flush);
}
