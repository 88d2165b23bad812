import { call, isInAppWindow } from "./call";
import { createStore, useStore } from "./store";

/** Entries that are stored as plain text: words and short lists. */
type PreferenceKey =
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

/** Entries in a format of the front end. The back end only stores them. */
export interface StoredValues {
  agents: unknown;
  review: unknown;
  accounts: unknown;
  appMode: unknown;
  /** Unsent texts by the place where they were written, such as a chat's id. */
  chatDrafts: Record<string, unknown>;
  activeAgent: string | null;
  /**
   * Which answers the user has seen (see `unread.ts`). For each chat, `runs` has the run whose answer they saw last, and
   * `looked` when it ended. In chats not listed here, only answers that ended after `since` are new.
   */
  conversations: { since: number; looked: Record<string, number>; runs?: Record<string, string> };
}

type StateKey = PreferenceKey | keyof StoredValues;
type Entries = Partial<Record<StateKey, string>>;
type Change = (current: string | undefined) => string;

const storagePrefix = "quarn:";
/**
 * Entries that are also kept in the page's own storage, since the first frame needs them before the back end answers.
 */
const mirrored: readonly StateKey[] = ["lang", "look", "theme"];
const saveDelay = 200;
const retryDelay = 10_000;

/** Reads the entries from the page's own storage. */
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

/**
 * The error of the last save, undefined if that succeeded. Unsaved entries stay in the page and are saved with the next
 * change, or after a while.
 */
export const savingProblem = createStore<unknown>(undefined);

let loaded = false;
let loading: Promise<void> | undefined;
let pendingChanges: { key: StateKey; change: Change }[] = [];

async function load() {
  if (isInAppWindow()) {
    const entries: Entries = await call("load_state");
    // Apply changes made before the answer arrived to the loaded entries, so that nothing is lost.
    for (const { key, change } of pendingChanges) {
      entries[key] = change(entries[key]);
      unsaved.add(key);
    }
    interfaceState.set(entries);
    for (const key of mirrored) if (entries[key] !== undefined) mirror(key, entries[key]);
  } else {
    for (const { key } of pendingChanges) unsaved.add(key);
  }
  pendingChanges = [];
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
    // Only the first frame of the next start depends on it.
  }
}

const unsaved = new Set<StateKey>();
let timer: ReturnType<typeof setTimeout> | undefined;
let retry: ReturnType<typeof setTimeout> | undefined;
let sending: Promise<void> | undefined;

async function saveUnsaved() {
  await loadInterfaceState();
  // In parallel, since a page that is closing has no time to save them one by one.
  await Promise.all([...unsaved].map(saveNow));
}

async function saveNow(key: StateKey) {
  const value = interfaceState.get()[key];
  unsaved.delete(key);
  if (value === undefined) return;
  try {
    if (isInAppWindow()) await call("save_entry", { key, value });
    else writeLocal(key, value);
  } catch (problem) {
    unsaved.add(key);
    throw problem;
  }
}

/** Saves all changes immediately, for example when the page closes. */
export function flushInterfaceState(): Promise<void> {
  clearTimeout(timer);
  clearTimeout(retry);
  timer = undefined;
  sending ??= saveUnsaved()
    .then(
      () => savingProblem.set(undefined),
      (problem) => {
        // The same problem is reported only once.
        savingProblem.set((known: unknown) => (String(known) === String(problem) ? known : problem));
        retry = setTimeout(() => void flushInterfaceState(), retryDelay);
      },
    )
    .finally(() => {
      sending = undefined;
      if (unsaved.size > 0 && savingProblem.get() === undefined) schedule();
    });
  return sending;
}

function schedule() {
  timer ??= setTimeout(() => void flushInterfaceState(), saveDelay);
}

function apply(key: StateKey, change: Change) {
  const before = interfaceState.get()[key];
  const value = change(before);
  if (loaded && value === before) return; // nothing to save, for example after leaving an empty field
  interfaceState.set((entries) => ({ ...entries, [key]: value }));
  if (loaded) unsaved.add(key);
  else pendingChanges.push({ key, change });
  if (isInAppWindow() && mirrored.includes(key)) mirror(key, interfaceState.get()[key] ?? "");
  schedule();
}

export const savePreference = (key: PreferenceKey, value: string) => apply(key, () => value);

/** Cache of parsed entries, since drafts are read with every key press. */
const parsedValues = new Map<keyof StoredValues, { text: string; value: unknown }>();

export function parseStoredValue<Key extends keyof StoredValues>(
  key: Key,
  text: string | undefined,
): StoredValues[Key] | undefined {
  if (text === undefined) return undefined;
  const known = parsedValues.get(key);
  if (known?.text === text) return known.value as StoredValues[Key];
  try {
    const { value } = JSON.parse(text) as { value: StoredValues[Key] };
    parsedValues.set(key, { text, value });
    return value;
  } catch {
    return undefined;
  }
}

/** Changes a stored value. Takes a function because the stored value may not be loaded yet. */
export function changeStoredValue<Key extends keyof StoredValues>(
  key: Key,
  change: (current: StoredValues[Key] | undefined) => StoredValues[Key],
) {
  apply(key, (current) => {
    const value = change(parseStoredValue(key, current));
    const text = JSON.stringify({ version: 1, value });
    parsedValues.set(key, { text, value });
    return text;
  });
}

export const usePreference = (key: PreferenceKey): string | undefined =>
  useStore(interfaceState, (entries) => entries[key]);

export function useStoredValue<Key extends keyof StoredValues>(key: Key): StoredValues[Key] | undefined {
  return parseStoredValue(
    key,
    useStore(interfaceState, (entries) => entries[key]),
  );
}

export function flushOnPageHide() {
  const flush = () => void flushInterfaceState();
  // The window closes right after this event: requests sent during it still arrive, later ones don't.
  window.addEventListener("beforeunload", () => void saveUnsaved().catch(() => undefined));
  window.addEventListener("pagehide", flush);
  window.addEventListener("blur", flush);
  document.addEventListener("visibilitychange", flush);
}
