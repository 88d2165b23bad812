import type { WriteText } from "../bridge/drafts";
import { useStore } from "../bridge/store";
import { createPersistentStore } from "./api/device";

/** Unsent texts by place, with the name of the recipient. */
const drafts = createPersistentStore<Record<string, { text: string; to: string }>>("tavrel-drafts", {});

/** Stores an unsent text, so that it survives when the page is closed by the user or by the phone. */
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

/** Returns the recipient of the latest draft. */
export const lastDraft = () => Object.values(drafts.get()).at(-1)?.to;
