import type { KeyboardEvent } from "react";
import { normalizeText } from "../texts/textSearch";

const steps: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

let typed = "";
let typedAt = 0;

type Direction = "vertical" | "horizontal" | "grid";

function stepOf(key: string, all: HTMLElement[], keys: Direction): number | undefined {
  const isUpright = key === "ArrowDown" || key === "ArrowUp";
  if (keys !== "grid") return isUpright === (keys === "vertical") ? steps[key] : undefined;
  const columns = all.filter(({ offsetTop }) => offsetTop === all[0]!.offsetTop).length;
  return steps[key] && steps[key] * (isUpright ? columns : 1);
}

/** Moves the focus among the items of a list, menu, tab bar or grid with arrow keys, Home, End and typed letters. */
export function moveFocusByKey(event: KeyboardEvent<HTMLElement>, items: string, keys: Direction = "vertical") {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(items)].filter(
    (item) => !item.hasAttribute("disabled"),
  );
  const at = all.indexOf(document.activeElement as HTMLElement);
  const step = stepOf(event.key, all, keys);
  let to: HTMLElement | undefined;
  if (step) to = all[(Math.max(at, step > 0 ? -1 : 0) + step + all.length) % all.length];
  else if (event.key === "Home") to = all[0];
  else if (event.key === "End") to = all.at(-1);
  else if (event.key.length === 1 && event.key !== " " && !event.ctrlKey && !event.metaKey && !event.altKey) {
    typed = (Date.now() - typedAt < 700 ? typed : "") + normalizeText(event.key);
    typedAt = Date.now();
    const rest = [...all.slice(at + (typed.length === 1 ? 1 : 0)), ...all];
    to = rest.find((item) => normalizeText(item.textContent?.trim() ?? "").startsWith(typed));
  } else return;
  event.preventDefault();
  to?.focus();
}
