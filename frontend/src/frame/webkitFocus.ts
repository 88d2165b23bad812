import { isInAppWindow } from "../bridge/call";

/**
 * Makes WebKitGTK tell screen readers where the focus is when the user returns from another window or a file dialog.
 * For that, the focused element is focused again. Returns a function that stops this.
 */
export function reannounceFocus(): () => void {
  const refocus = () => {
    const at = document.activeElement;
    if (!(at instanceof HTMLElement) || at === document.body) return;
    at.blur();
    at.focus({ preventScroll: true });
  };
  if (isInAppWindow()) window.addEventListener("focus", refocus);
  return () => window.removeEventListener("focus", refocus);
}

/**
 * Makes the focus visible whenever the keyboard was used last. After a click, WebKitGTK shows it again only for Tab,
 * although the arrow keys and Esc move it, too.
 */
export function showKeyboardFocus() {
  if (!isInAppWindow()) return;
  let byKeyboard = false;
  const recordInput = ({ type }: Event) => void (byKeyboard = type === "keydown");
  for (const type of ["keydown", "pointerdown"]) window.addEventListener(type, recordInput, true);
  const { focus } = HTMLElement.prototype;
  HTMLElement.prototype.focus = function (options?: FocusOptions) {
    focus.call(this, byKeyboard ? ({ ...options, focusVisible: true } as FocusOptions) : options);
  };
}
