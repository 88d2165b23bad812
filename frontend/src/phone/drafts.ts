import type { WriteText } from "../bridge/drafts";
import { useStore } from "../bridge/store";
import { keptStore } from "./talk/device";

/** What was written and not sent, by its place, with whom it is for. */
const drafts = keptStore<Record<string, { text: string; to: string }>>("tavrel-drafts", {});

/** Survives a page that is closed or thrown out by the phone. */
export const writeDraft =
  (place: string, to: string): WriteText =>
  (next) =>
    drafts.set(({ [place]: now, ...others }) => {
      const text = typeof next === "string" ? next : next(now?.text ?? "");
      return text ? { ...others, [place]: { text, to } } : others;
    });

export const useDraft = (place: string, to: string): [text: string, write: WriteText] => [
  useStore(drafts, (all) => all[place]?.text ?? ""),
  writeDraft(place, to),
];

/** Whom the person was writing to last. */
export const lastDraft = () => Object.values(drafts.get()).at(-1)?.to;
