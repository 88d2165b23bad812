import type { WriteText } from "../bridge/drafts";
import { createStore, useStore } from "../bridge/store";
import { keep, ownName, read } from "./talk/device";

const name = ownName("tavrel-drafts");

/** What is on its way: as which request, what it says, and the files that go with it. */
interface Underway {
  sent: string;
  words: string;
  files: number[];
}

/** What was written and not sent, by its place, with whom it is for. */
type Drafts = Record<string, { text: string; to: string } & Partial<Underway>>;

function load(): Drafts {
  try {
    return JSON.parse(read(name) ?? "{}");
  } catch {
    return {};
  }
}

const drafts = createStore(load());

/** Survives a page that is closed or thrown out by the phone. */
export function useDraft(place: string, to: string): [text: string, write: WriteText] {
  const text = useStore(drafts, (all) => all[place]?.text ?? "");
  const write: WriteText = (next) => {
    const { [place]: now, ...others } = load();
    const text = typeof next === "string" ? next : next(now?.text ?? "");
    const all = text ? { ...others, [place]: { text, to } } : others;
    keep(name, JSON.stringify(all));
    drafts.set(all);
  };
  return [text, write];
}

/** Holds until the text is changed. */
export function noteSent(place: string, to: string, underway?: Underway) {
  const { [place]: now, ...others } = load();
  const text = now?.text ?? "";
  keep(name, JSON.stringify(text || underway ? { ...others, [place]: { text, to, ...underway } } : others));
}

/** What was on its way when the phone threw the page out. */
export const sentBefore = () =>
  Object.entries(load()).flatMap(([place, { text, sent, words = text.trim(), files = [] }]) =>
    sent ? [{ place, text, request: sent, words, files }] : [],
  );

/** Whom the person was writing to last. */
export const lastDraft = () => Object.values(load()).at(-1)?.to;
