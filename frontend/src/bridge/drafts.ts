import { useMemo, useReducer } from "react";
import { changeKept, interfaceState, openKept } from "./interfaceState";
import { createStore, useStore } from "./store";

/** Sets a text. Takes the text or a function that returns it for the current one. */
export type WriteText = (text: string | ((current: string) => string)) => void;

/**
 * Drafts that Tavrel has prepared for the next new chat, by place: text, files and recipient. As soon as the user edits
 * one, all of them are saved as the user's own.
 */
export const begun = createStore<Record<string, string>>({});

const isIn = (chat: string, place: string) => `${place}/`.startsWith(`${chat}/`);

export const writeDraft =
  (place: string): WriteText =>
  (next) => {
    const beginning = isIn("new", place) ? begun.get() : {};
    changeKept("chatDrafts", (drafts) => {
      const { [place]: stored, ...others } = { ...drafts, ...beginning };
      const text = typeof next === "string" ? next : next(typeof stored === "string" ? stored : "");
      return text ? { ...others, [place]: text } : others;
    });
    if (Object.keys(beginning).length > 0) begun.set({});
  };

/** Returns the saved drafts. Those in `begun` are not among them. */
export const allDrafts = () => openKept("chatDrafts", interfaceState.get().chatDrafts) ?? {};

export function draftAt(place: string): string {
  const draft = begun.get()[place] ?? allDrafts()[place];
  return typeof draft === "string" ? draft : "";
}

/**
 * Returns the unsent text of a place, whose name can be a chat's id, and a function that changes it. It survives a
 * restart.
 */
export function useDraft(place: string): [text: string, write: WriteText] {
  useStore(begun);
  return [useStore(interfaceState, () => draftAt(place)), writeDraft(place)];
}

/** Options that the user has chosen for the text of a place, such as the recipient. Stored as long as the text. */
export function useChosen<Value extends object>(place: string, name: string, first: Value) {
  const [kept, keep] = useDraft(`${place}/for/${name}`);
  const read = (draft: string): Value => (draft ? JSON.parse(draft) : first);
  const change = (more: Partial<Value>) => keep((draft) => JSON.stringify({ ...read(draft), ...more }));
  return [useMemo(() => read(kept), [kept]), change] as const;
}

/**
 * Discards the options of a message without text and files, and the run that it waits for. They must not apply to the
 * next message.
 */
export function dropChosen(place: string) {
  if (!draftAt(place) && filesIn(draftAt(`${place}/files`)).length === 0)
    dropDrafts([`${place}/for`, `${place}/after`]);
}

/** Returns the paths of attached files. They are stored as JSON in a separate draft. */
export function filesIn(draft: string): string[] {
  try {
    return draft ? JSON.parse(draft) : [];
  } catch {
    return [];
  }
}

export const writeFiles = (place: string, next: (paths: string[]) => string[]) =>
  writeDraft(`${place}/files`)((draft) => {
    const paths = next(filesIn(draft));
    return paths.length > 0 ? JSON.stringify(paths) : "";
  });

/** Attaches files to the text of a place. Returns the files attached before. */
export function attachTo(place: string, more: readonly string[]): string[] {
  const before = filesIn(draftAt(`${place}/files`));
  writeFiles(place, (paths) => [...new Set([...paths, ...more])]);
  return before;
}

/** Moves what the user wrote while a message was being sent to the place where they continue. */
export function moveDraft(from: string, to: string) {
  writeDraft(to)(draftAt(from));
  writeDraft(from)("");
  attachTo(to, filesIn(draftAt(`${from}/files`)));
  writeFiles(from, () => []);
}

/**
 * Whether the user has written or attached something in the chat since `before`, an earlier result of `allDrafts()`.
 */
export const hasWrittenSince = (before: Record<string, unknown>, chat: string) =>
  Object.entries(allDrafts()).some(([place, draft]) => isIn(chat, place) && draft !== before[place]);

/** Deletes the texts and attachments of deleted chats. Returns a function that brings them back. */
export function dropDrafts(chats: readonly string[]): () => void {
  const isOf = ([place]: [string, unknown]) => chats.some((chat) => isIn(chat, place));
  const gone = Object.entries(allDrafts()).filter(isOf);
  changeKept("chatDrafts", (drafts) =>
    Object.fromEntries(Object.entries({ ...drafts }).filter((entry) => !isOf(entry))),
  );
  return () => changeKept("chatDrafts", (drafts) => ({ ...Object.fromEntries(gone), ...drafts }));
}

const unsaved = new Map<string, object>();
/** Addresses of the forms with unsaved changes, by place. The window returns to one of them before it closes. */
const changedAt = new Map<string, string>();
const nothing = {};

/** Sets the unsaved changes of a form before it opens. */
export const keepUnsaved = (place: string, changes: object) => void unsaved.set(place, changes);

/** Discards the unsaved changes of a place and all places below it, such as those of a deleted record. */
export function dropUnsaved(place: string) {
  for (const one of [...unsaved.keys()].filter((one) => `${one}/`.startsWith(`${place}/`))) {
    unsaved.delete(one);
    changedAt.delete(one);
  }
}

export const unsavedAt = <Value extends object>(place: string) => (unsaved.get(place) ?? nothing) as Partial<Value>;

export const hasUnsaved = (place: string) => Object.keys(unsavedAt(place)).length > 0;

/** Returns the address of a form with unsaved changes by the user, undefined if there is none. */
export const placeOfUnsaved = () => [...changedAt.values()].at(-1);

/**
 * Edits a record in a form. Unsaved changes are still there when the user returns from another page. Only changed
 * members are stored, so that what agents or other pages save meanwhile is kept.
 *
 * With `asks`, the window asks before it closes with unsaved changes, and returns to this address or to the page where
 * they were made. The form therefore has to call `forget()` whenever the user leaves it for good.
 */
export function useUnsaved<Value extends object>(place: string, record: Value, asks: boolean | string = false) {
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const changes = unsavedAt<Value>(place);
  return {
    draft: { ...record, ...changes } as Value,
    changes,
    change: (more: Partial<Value>) => {
      // A member that has its stored value again is no change, since others may edit it meanwhile.
      const all = (Object.entries({ ...unsaved.get(place), ...more }) as [keyof Value, unknown][]).filter(
        ([name, value]) => value !== record[name],
      );
      unsaved.set(place, Object.fromEntries(all));
      // Don't ask about an empty field that the record lacks.
      if (asks && all.some(([name, value]) => (value || undefined) !== (record[name] || undefined)))
        changedAt.set(place, typeof asks === "string" ? asks : location.hash);
      else changedAt.delete(place);
      draw();
    },
    /** Discards the changes after they were saved or given up. Those made after `saved` was sent are kept. */
    forget: (saved?: Partial<Value>) => {
      const rest = Object.entries(unsaved.get(place) ?? {}).filter(
        ([name, value]) => saved && value !== saved[name as keyof Value],
      );
      unsaved.set(place, Object.fromEntries(rest));
      if (rest.length === 0) changedAt.delete(place);
      draw();
    },
  };
}
