import { announceInWindow } from "../bridge/call";

/** Whether the focus is inside `container`, or nowhere because the focused element was removed. */
export function hasFocus(container: Element | null) {
  const at = document.activeElement;
  return at === document.body || container?.contains(at) === true;
}

/** Whether the last click came from a mouse or a finger. Clicks by screen readers count as keyboard input. */
let usedPointer = false;
const recordClick = ({ detail }: MouseEvent) => void (usedPointer = detail > 0);

const guardTime = 500;
const pressableElements = "button, a, [type=checkbox], [type=radio]";

/**
 * Moves the focus after an action whose button may be gone. Does nothing if the user has moved the focus elsewhere.
 *
 * The new element ignores Enter and Space for half a second, since many users press twice or hold the key. After a
 * mouse click, the surrounding element gets the focus instead: users then expect Space to scroll, not to press a
 * button.
 */
export function moveFocusTo(next: HTMLElement | null | undefined, from: Element | null = null, options?: FocusOptions) {
  if (!next || !hasFocus(from)) return;
  if (!next.matches(pressableElements)) return next.focus(options);
  if (usedPointer) {
    const place = next.parentElement!;
    if (!place.hasAttribute("tabindex")) place.tabIndex = -1;
    return place.focus({ preventScroll: true });
  }
  next.focus(options);
  next.dataset.unsettled = "";
  setTimeout(() => delete next.dataset.unsettled, guardTime);
  const ignoreStrayKeys = (event: KeyboardEvent) => {
    const isPress = event.key === "Enter" || event.key === " ";
    if (isPress && (event.repeat || "unsettled" in next.dataset)) event.preventDefault();
  };
  next.addEventListener("keydown", ignoreStrayKeys);
  next.addEventListener("blur", () => next.removeEventListener("keydown", ignoreStrayKeys), { once: true });
}

// Leaves out text fields on touch devices, where focusing them opens the keyboard.
const fields = () => (matchMedia("(pointer: coarse)").matches ? "" : ", input:not(:disabled), textarea:not(:disabled)");
const controls = () => `a[href], button:not(:disabled), [tabindex='0']${fields()}`;
const isSeen = (element: Element) => element.getClientRects().length > 0;

/** Areas that the focus must not leave by itself. */
const focusScopes = "main, [role=main], dialog";

/** A page that has the focus because its heading wasn't rendered yet. */
let openingPage: Element | undefined;

function focusHeading(place: Element): HTMLElement | undefined {
  const heading = [...place.querySelectorAll<HTMLElement>("h1, dialog h2")].find(isSeen);
  const next = heading ?? (place as HTMLElement);
  openingPage = heading ? undefined : place;
  next.tabIndex = -1;
  next.focus({ preventScroll: true });
  return heading;
}

/** The window title that was last announced. */
let title = "";
export const recordTitle = () => void (title = document.title);

/** Time at which the last dialog was closed. */
let closed = -Infinity;
export const recordDialogClosed = () => void (closed = performance.now());

/**
 * Announces the heading of a new page. Screen readers announce a changed title themselves, except shortly after a
 * dialog was closed. If the title stays the same, not all of them announce the focused element.
 */
const announceHeading = (heading: HTMLElement) =>
  setTimeout(() => {
    if (document.title === title || performance.now() - closed < 2 * guardTime) announceInWindow(heading.textContent);
    recordTitle();
  });

/** Moves the focus to the page's heading, unless the page has focused something itself. */
export function focusPageStart() {
  const main = document.querySelector("main, [role=main]");
  const at = document.activeElement;
  if (!main || (at !== main && main.contains(at) && isSeen(at!))) return;
  const heading = focusHeading(main);
  if (heading) announceHeading(heading);
}

/** Place of a removed element: its parent and its previous sibling. */
interface Gap {
  parent: Node;
  before: Node | null;
}

function findGap(lost: Node, records: MutationRecord[]): Gap {
  let gap: Gap = { parent: lost, before: null };
  for (const { target, previousSibling, removedNodes } of records)
    for (const gone of removedNodes)
      if (gone.contains(gap.parent)) gap = { parent: target, before: previousSibling };
      else if (gone === gap.before) gap.before = previousSibling;
  return gap;
}

/** Moves the focus to a message field beside the gap, otherwise to the next control or the heading. */
function focusNearGap({ parent: from, before }: Gap) {
  let container = from instanceof Element ? from : from.parentElement;
  const field = container?.closest("[data-writes]")?.querySelector("textarea");
  if (field) return moveFocusTo(field);
  const follows = (stop: Element) =>
    !before || before.compareDocumentPosition(stop) === Node.DOCUMENT_POSITION_FOLLOWING;
  for (
    ;
    container && !container.matches(focusScopes) && !container.querySelector("h1");
    container = container.parentElement
  ) {
    const stops = [...container.querySelectorAll<HTMLElement>(controls())].filter(isSeen);
    const next = stops.find(follows) ?? stops.find((stop) => before!.contains(stop)) ?? stops.at(-1);
    // Doesn't scroll back to it if the user has scrolled on in a long list.
    if (next) return moveFocusTo(next, null, { preventScroll: true });
    if (container.matches("[popover][tabindex]")) return (container as HTMLElement).focus(); // still open, must get Escape
  }
  const page = container?.closest(focusScopes);
  if (page) focusHeading(page);
  else focusPageStart();
}

/**
 * Moves the focus when the focused element is removed, such as a button after its action. Otherwise keys would go
 * nowhere and screen readers would fall silent. Returns a function that stops it.
 */
export function restoreLostFocus(): () => void {
  let last: Element | undefined;
  const recordFocus = ({ target }: FocusEvent) => {
    last = target as Element;
    if (last !== openingPage) openingPage = undefined;
  };
  // A click on the background removes the focus on purpose.
  const handleBlur = () =>
    setTimeout(() => document.activeElement === document.body && last?.isConnected && (last = undefined));
  const observer = new MutationObserver((records) => {
    // Moves on to the heading once that is rendered. Not if only a click on text has focused the page: the user may be
    // selecting it.
    if (openingPage && document.activeElement === openingPage) focusPageStart();
    if (!last || last.isConnected) return;
    const gap = findGap(last, records);
    last = undefined;
    // Dialogs, menus and questions set the focus themselves, so they come first.
    setTimeout(() => document.activeElement === document.body && focusNearGap(gap));
  });
  document.addEventListener("click", recordClick, true);
  document.addEventListener("focusin", recordFocus);
  document.addEventListener("focusout", handleBlur);
  observer.observe(document.body, { childList: true, subtree: true });
  return () => {
    document.removeEventListener("click", recordClick, true);
    document.removeEventListener("focusin", recordFocus);
    document.removeEventListener("focusout", handleBlur);
    observer.disconnect();
  };
}
