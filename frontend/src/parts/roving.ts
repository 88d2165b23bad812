import type { KeyboardEvent } from "react";

const steps: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

let typed = "";
let typedAt = 0;

/** Arrow keys, Home, End and typed letters move the focus among the items of a list, a menu or a row of tabs. */
export function rove(event: KeyboardEvent<HTMLElement>, items: string, keys: "vertical" | "horizontal" = "vertical") {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(items)].filter(
    (item) => !item.hasAttribute("disabled"),
  );
  const at = all.indexOf(document.activeElement as HTMLElement);
  const step =
    event.key.endsWith(keys === "vertical" ? "Down" : "Right") ||
    event.key.endsWith(keys === "vertical" ? "Up" : "Left")
      ? steps[event.key]
      : undefined;
  let to: HTMLElement | undefined;
  if (step) to = all[(Math.max(at, step > 0 ? -1 : 0) + step + all.length) % all.length];
  else if (event.key === "Home") to = all[0];
  else if (event.key === "End") to = all.at(-1);
  else if (event.key.length === 1 && event.key !== " " && !event.ctrlKey && !event.metaKey && !event.altKey) {
    typed = Date.now() - typedAt < 700 ? typed + event.key.toLowerCase() : event.key.toLowerCase();
    typedAt = Date.now();
    const rest = [...all.slice(at + (typed.length === 1 ? 1 : 0)), ...all];
    to = rest.find((item) => item.textContent?.trim().toLowerCase().startsWith(typed));
  } else return;
  event.preventDefault();
  to?.focus();
}
