import { useState } from "react";
import type { WriteText } from "../bridge/drafts";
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

function save(place: string, text: string, to: string) {
  const { [place]: _, ...others } = load();
  keep(name, JSON.stringify(text ? { ...others, [place]: { text, to } } : others));
}

/** Survives a page that is closed or thrown out by the phone. */
export function useDraft(place: string, to: string): [text: string, write: WriteText] {
  const [text, setText] = useState(() => load()[place]?.text ?? "");
  const write: WriteText = (next) =>
    setText((current) => {
      const text = typeof next === "string" ? next : next(current);
      save(place, text, to);
      return text;
    });
  return [text, write];
}

/** Whom the person was writing to last. */
export const lastDraft = () => Object.values(load()).at(-1)?.to;
