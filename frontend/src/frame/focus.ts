import { inWindow } from "../bridge/call";

/** Whoever goes by keyboard or by ear goes on at the heading, unless the view has a better place for them. */
export function begin() {
  const main = document.querySelector("main")!;
  const at = document.activeElement;
  if (at && at !== main && main.contains(at)) return;
  const heading = main.querySelector<HTMLElement>("h1");
  if (heading) heading.tabIndex = -1;
  (heading ?? main).focus({ preventScroll: true });
}

/**
 * WebKitGTK tells no screen reader where the focus is when the person comes back from another window or a file dialog:
 * what has it takes it anew. Returns what ends it.
 */
export function followWindow(): () => void {
  const tell = () => {
    const at = document.activeElement;
    if (!(at instanceof HTMLElement) || at === document.body) return;
    at.blur();
    at.focus({ preventScroll: true });
  };
  if (inWindow()) window.addEventListener("focus", tell);
  return () => window.removeEventListener("focus", tell);
}
