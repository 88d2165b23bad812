import type { WriteText } from "../bridge/drafts";
import { createStore, useStore } from "../bridge/store";
import { keep, ownName, read } from "./talk/device";

const name = ownName("tavrel-drafts");

/** What was written and not sent, by its place, with whom it is for. */
type Drafts = Record<string, { text: string; to: string }>;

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

/** Whom the person was writing to last. */
export const lastDraft = () => Object.values(load()).at(-1)?.to;
