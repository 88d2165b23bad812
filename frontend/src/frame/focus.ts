import { inWindow } from "../bridge/call";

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

/**
 * After a press WebKitGTK shows the focus only once Tab is used, though the arrow keys and Esc move it as well: so it is
 * told whenever the keyboard was used last.
 */
export function showFocus() {
  if (!inWindow()) return;
  let byKeyboard = false;
  const note = ({ type }: Event) => void (byKeyboard = type === "keydown");
  for (const type of ["keydown", "pointerdown"]) window.addEventListener(type, note, true);
  const { focus } = HTMLElement.prototype;
  HTMLElement.prototype.focus = function (options?: FocusOptions) {
    focus.call(this, byKeyboard ? ({ ...options, focusVisible: true } as FocusOptions) : options);
  };
}
