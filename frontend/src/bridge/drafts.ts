import { useMemo, useReducer } from "react";
import { changeKept, interfaceState, openKept } from "./interfaceState";
import { createStore, useStore } from "./store";

/** Takes a text, or what makes it of the one that stands there by then. */
export type WriteText = (text: string | ((current: string) => string)) => void;

/** What Tavrel has begun for the person, by its places. All of it is kept as theirs once they change any. */
export const begun = createStore<Record<string, string>>({});

export const writeDraft =
  (place: string): WriteText =>
  (next) => {
    const beginning = place in begun.get() ? begun.get() : {};
    changeKept("chatDrafts", (drafts) => {
      const { [place]: stored, ...others } = { ...drafts, ...beginning };
      const text = typeof next === "string" ? next : next(typeof stored === "string" ? stored : "");
      return text ? { ...others, [place]: text } : others;
    });
    if (place in beginning) begun.set({});
  };

/** All that is kept. */
export const allDrafts = () => openKept("chatDrafts", interfaceState.get().chatDrafts) ?? {};

export function draftAt(place: string): string {
  const draft = begun.get()[place] ?? allDrafts()[place];
  return typeof draft === "string" ? draft : "";
}

/** What the person has written at one place and not sent yet, such as a chat's id. It survives a restart. */
export function useDraft(place: string): [text: string, write: WriteText] {
  useStore(begun);
  return [useStore(interfaceState, () => draftAt(place)), writeDraft(place)];
}

/** What the person has chosen for the text at a place, such as who gets it. It stays as long as the text. */
export function useChosen<Value extends object>(place: string, name: string, first: Value) {
  const [kept, keep] = useDraft(`${place}/for/${name}`);
  const read = (draft: string): Value => (draft ? JSON.parse(draft) : first);
  const change = (more: Partial<Value>) => keep((draft) => JSON.stringify({ ...read(draft), ...more }));
  return [useMemo(() => read(kept), [kept]), change] as const;
}

/** Without a text or file there is no message that could be for somebody or wait: the next one is another. */
export function dropChosen(place: string) {
  if (!draftAt(place) && filesIn(draftAt(`${place}/files`)).length === 0)
    dropDrafts([`${place}/for`, `${place}/after`]);
}

/** The files beside a text are kept as a draft of their own. */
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

/** Puts files beside the text that is written there. Gives those that stood there already. */
export function attachTo(place: string, more: readonly string[]): string[] {
  const before = filesIn(draftAt(`${place}/files`));
  writeFiles(place, (paths) => [...new Set([...paths, ...more])]);
  return before;
}

/** What was written on while a message was on its way goes along to where the person goes on. */
export function moveDraft(from: string, to: string) {
  writeDraft(to)(draftAt(from));
  writeDraft(from)("");
  attachTo(to, filesIn(draftAt(`${from}/files`)));
  writeFiles(from, () => []);
}

const isIn = (chat: string, place: string) => `${place}/`.startsWith(`${chat}/`);

/** Whether the person has written or attached something in the chat since these were all drafts. */
export const hasWrittenSince = (before: Record<string, unknown>, chat: string) =>
  Object.entries(allDrafts()).some(([place, draft]) => isIn(chat, place) && draft !== before[place]);

/** Nothing that was written in them stays when chats are deleted, nor the pictures beside it. */
export const dropDrafts = (chats: readonly string[]) =>
  changeKept("chatDrafts", (drafts) =>
    Object.fromEntries(Object.entries({ ...drafts }).filter(([place]) => !chats.some((chat) => isIn(chat, place)))),
  );

const unsaved = new Map<string, object>();
/** The addresses of the forms to which the window leads back before it closes. */
const changedAt = new Map<string, string>();
const nothing = {};

/** Puts changes into a form before it opens. */
export const keepUnsaved = (place: string, changes: object) => void unsaved.set(place, changes);

/** What it belongs to is gone, and all that stood below it. */
export function dropUnsaved(place: string) {
  for (const one of [...unsaved.keys()].filter((one) => `${one}/`.startsWith(`${place}/`))) {
    unsaved.delete(one);
    changedAt.delete(one);
  }
}

/** What was changed there. */
export const unsavedAt = <Value extends object>(place: string) => (unsaved.get(place) ?? nothing) as Partial<Value>;

export const hasUnsaved = (place: string) => Object.keys(unsavedAt(place)).length > 0;

/** Where something waits to be saved that the person has changed. */
export const placeOfUnsaved = () => [...changedAt.values()].at(-1);

/**
 * A record in a form. What was changed and not saved is still there when the person comes back from another page. Only
 * the changes are kept: what an agent or another page saves meanwhile stays. `asks`: the window does not close on them
 * without a question, and leads back to this address or to where they were made. So the form has to forget them whenever
 * it is left for good.
 */
export function useUnsaved<Value extends object>(place: string, record: Value, asks: boolean | string = false) {
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const changes = unsavedAt<Value>(place);
  return {
    draft: { ...record, ...changes } as Value,
    changes,
    change: (more: Partial<Value>) => {
      // What was written and taken back is no change: others may write there meanwhile.
      const all = (Object.entries({ ...unsaved.get(place), ...more }) as [keyof Value, unknown][]).filter(
        ([name, value]) => value !== record[name],
      );
      unsaved.set(place, Object.fromEntries(all));
      // Nor is an empty field that was missing.
      if (asks && all.some(([name, value]) => (value || undefined) !== (record[name] || undefined)))
        changedAt.set(place, typeof asks === "string" ? asks : location.hash);
      else changedAt.delete(place);
      draw();
    },
    /** It was saved, or the person has given it up. What they wrote while `saved` was on its way stays. */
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
