import { useMemo, useReducer } from "react";
import { changeStoredValue, interfaceState, parseStoredValue } from "./interfaceState";
import { createStore, useStore } from "./store";

/** Sets a text. Takes the text or a function that returns it for the current one. */
export type WriteText = (text: string | ((current: string) => string)) => void;

/**
 * Drafts that Tavrel has prepared for the next new chat, by key: text, files and recipient. As soon as the user edits
 * one, all of them are saved as the user's own.
 */
export const preparedDrafts = createStore<Record<string, string>>({});

const isIn = (chat: string, key: string) => `${key}/`.startsWith(`${chat}/`);

export const writeDraft =
  (key: string): WriteText =>
  (next) => {
    const prepared = isIn("new", key) ? preparedDrafts.get() : {};
    changeStoredValue("chatDrafts", (drafts) => {
      const { [key]: stored, ...others } = { ...drafts, ...prepared };
      const text = typeof next === "string" ? next : next(typeof stored === "string" ? stored : "");
      return text ? { ...others, [key]: text } : others;
    });
    if (Object.keys(prepared).length > 0) preparedDrafts.set({});
  };

/** Returns the saved drafts. Those in `preparedDrafts` are not among them. */
export const allDrafts = () => parseStoredValue("chatDrafts", interfaceState.get().chatDrafts) ?? {};

export function draftAt(key: string): string {
  const draft = preparedDrafts.get()[key] ?? allDrafts()[key];
  return typeof draft === "string" ? draft : "";
}

/**
 * Returns the unsent text with this key, such as a chat's id, and a function that changes it. The text survives a
 * restart.
 */
export function useDraft(key: string): [text: string, write: WriteText] {
  useStore(preparedDrafts);
  return [useStore(interfaceState, () => draftAt(key)), writeDraft(key)];
}

/** Options that the user has chosen for a draft, such as the recipient. Stored as long as the text. */
export function useDraftOptions<Value extends object>(key: string, name: string, initial: Value) {
  const [stored, write] = useDraft(`${key}/for/${name}`);
  const read = (draft: string): Value => (draft ? JSON.parse(draft) : initial);
  const change = (more: Partial<Value>) => write((draft) => JSON.stringify({ ...read(draft), ...more }));
  return [useMemo(() => read(stored), [stored]), change] as const;
}

/**
 * Discards the options of a message, and the run that it waits for, if it has neither text nor files. Otherwise, they
 * would apply to the next message.
 */
export function dropDraftOptions(key: string) {
  if (!draftAt(key) && parseAttachments(draftAt(`${key}/files`)).length === 0)
    dropDrafts([`${key}/for`, `${key}/after`]);
}

/** Returns the paths of attached files. They are stored as JSON in a separate draft. */
export function parseAttachments(draft: string): string[] {
  try {
    return draft ? JSON.parse(draft) : [];
  } catch {
    return [];
  }
}

export const writeAttachments = (key: string, next: (paths: string[]) => string[]) =>
  writeDraft(`${key}/files`)((draft) => {
    const paths = next(parseAttachments(draft));
    return paths.length > 0 ? JSON.stringify(paths) : "";
  });

/** Attaches files to a draft. Returns the files attached before. */
export function attachFiles(key: string, more: readonly string[]): string[] {
  const before = parseAttachments(draftAt(`${key}/files`));
  writeAttachments(key, (paths) => [...new Set([...paths, ...more])]);
  return before;
}

/** Moves what the user wrote while a message was being sent to the draft where they continue. */
export function moveDraft(from: string, to: string) {
  writeDraft(to)(draftAt(from));
  writeDraft(from)("");
  attachFiles(to, parseAttachments(draftAt(`${from}/files`)));
  writeAttachments(from, () => []);
}

/**
 * Whether the user has written or attached something in the chat since `before`, an earlier result of `allDrafts()`.
 */
export const hasWrittenSince = (before: Record<string, unknown>, chat: string) =>
  Object.entries(allDrafts()).some(([key, draft]) => isIn(chat, key) && draft !== before[key]);

/** Deletes the texts and attachments of deleted chats. Returns a function that restores them. */
export function dropDrafts(chats: readonly string[]): () => void {
  const isOf = ([key]: [string, unknown]) => chats.some((chat) => isIn(chat, key));
  const dropped = Object.entries(allDrafts()).filter(isOf);
  changeStoredValue("chatDrafts", (drafts) =>
    Object.fromEntries(Object.entries({ ...drafts }).filter((entry) => !isOf(entry))),
  );
  return () => changeStoredValue("chatDrafts", (drafts) => ({ ...Object.fromEntries(dropped), ...drafts }));
}

const unsaved = new Map<string, object>();
/** Routes of the forms with unsaved changes, by key. The window returns to one of them before it closes. */
const unsavedFormRoutes = new Map<string, string>();
const nothing = {};

/** Sets the unsaved changes of a form before it opens. */
export const setUnsaved = (key: string, changes: object) => void unsaved.set(key, changes);

/** Discards the unsaved changes with this key and all keys below it, such as those of a deleted record. */
export function dropUnsaved(key: string) {
  for (const one of [...unsaved.keys()].filter((one) => `${one}/`.startsWith(`${key}/`))) {
    unsaved.delete(one);
    unsavedFormRoutes.delete(one);
  }
}

export const unsavedAt = <Value extends object>(key: string) => (unsaved.get(key) ?? nothing) as Partial<Value>;

export const hasUnsaved = (key: string) => Object.keys(unsavedAt(key)).length > 0;

/** Returns the route of a form with unsaved changes by the user, undefined if there is none. */
export const unsavedFormRoute = () => [...unsavedFormRoutes.values()].at(-1);

/**
 * Edits a record in a form. Unsaved changes are still there when the user returns from another page. Only changed
 * members are stored, so that what agents or other pages save meanwhile is kept.
 *
 * With `asks`, the window asks before it closes with unsaved changes, and returns to this route or to the page where
 * they were made. The form therefore has to call `discard()` whenever the user leaves it for good.
 */
export function useUnsaved<Value extends object>(key: string, record: Value, asks: boolean | string = false) {
  const [, rerender] = useReducer((count: number) => count + 1, 0);
  const changes = unsavedAt<Value>(key);
  return {
    draft: { ...record, ...changes } as Value,
    changes,
    change: (more: Partial<Value>) => {
      // A member that has its stored value again is no change, since others may edit it meanwhile.
      const all = (Object.entries({ ...unsaved.get(key), ...more }) as [keyof Value, unknown][]).filter(
        ([name, value]) => value !== record[name],
      );
      unsaved.set(key, Object.fromEntries(all));
      // Don't ask about an empty field that the record lacks.
      if (asks && all.some(([name, value]) => (value || undefined) !== (record[name] || undefined)))
        unsavedFormRoutes.set(key, typeof asks === "string" ? asks : location.hash);
      else unsavedFormRoutes.delete(key);
      rerender();
    },
    /** Discards the changes after they were saved or abandoned. Those made after `saved` was sent are kept. */
    discard: (saved?: Partial<Value>) => {
      const rest = Object.entries(unsaved.get(key) ?? {}).filter(
        ([name, value]) => saved && value !== saved[name as keyof Value],
      );
      unsaved.set(key, Object.fromEntries(rest));
      if (rest.length === 0) unsavedFormRoutes.delete(key);
      rerender();
    },
  };
}
