import { speak } from "../bridge/call";

/** Whether the focus is inside `place`, or nowhere because the focused element was removed. */
export function hasFocus(place: Element | null) {
  const at = document.activeElement;
  return at === document.body || place?.contains(at) === true;
}

/** Whether the last click came from a mouse or a finger. Clicks by screen readers count as keyboard input. */
let byHand = false;
const notePress = ({ detail }: MouseEvent) => void (byHand = detail > 0);

const pause = 500;
const takesPresses = "button, a, [type=checkbox], [type=radio]";

/**
 * Moves the focus after an action whose button may be gone. Does nothing if the user has moved the focus elsewhere.
 *
 * The new element ignores Enter and Space for half a second, since many users press twice or hold the key. After a
 * mouse click, the surrounding element gets the focus instead: users then expect Space to scroll, not to press a
 * button.
 */
export function goOnAt(next: HTMLElement | null | undefined, from: Element | null = null, options?: FocusOptions) {
  if (!next || !hasFocus(from)) return;
  if (!next.matches(takesPresses)) return next.focus(options);
  if (byHand) {
    const place = next.parentElement!;
    if (!place.hasAttribute("tabindex")) place.tabIndex = -1;
    return place.focus({ preventScroll: true });
  }
  next.focus(options);
  next.dataset.unsettled = "";
  setTimeout(() => delete next.dataset.unsettled, pause);
  const hear = (event: KeyboardEvent) => {
    const isPress = event.key === "Enter" || event.key === " ";
    if (isPress && (event.repeat || "unsettled" in next.dataset)) event.preventDefault();
  };
  next.addEventListener("keydown", hear);
  next.addEventListener("blur", () => next.removeEventListener("keydown", hear), { once: true });
}

// Leaves out text fields on touch devices, where focusing them opens the keyboard.
const fields = () => (matchMedia("(pointer: coarse)").matches ? "" : ", input:not(:disabled), textarea:not(:disabled)");
const controls = () => `a[href], button:not(:disabled), [tabindex='0']${fields()}`;
const isSeen = (element: Element) => element.getClientRects().length > 0;

/** Areas that the focus must not leave by itself. */
const whole = "main, [role=main], dialog";

/** A page that has the focus because its heading wasn't rendered yet. */
let opening: Element | undefined;

function toHeading(place: Element): HTMLElement | undefined {
  const heading = [...place.querySelectorAll<HTMLElement>("h1, dialog h2")].find(isSeen);
  const next = heading ?? (place as HTMLElement);
  opening = heading ? undefined : place;
  next.tabIndex = -1;
  next.focus({ preventScroll: true });
  return heading;
}

/** The window title that was last announced. */
let title = "";
export const noteTitle = () => void (title = document.title);

/** Time at which the last dialog was closed. */
let closed = -Infinity;
export const noteClosed = () => void (closed = performance.now());

/**
 * Announces the heading of a new page. Screen readers announce a changed title themselves, except shortly after a
 * dialog was closed. If the title stays the same, not all of them announce the focused element.
 */
const sayWhere = (heading: HTMLElement) =>
  setTimeout(() => {
    if (document.title === title || performance.now() - closed < 2 * pause) speak(heading.textContent);
    noteTitle();
  });

/** Moves the focus to the page's heading, unless the page has focused something itself. */
export function begin() {
  const main = document.querySelector("main, [role=main]");
  const at = document.activeElement;
  if (!main || (at !== main && main.contains(at) && isSeen(at!))) return;
  const heading = toHeading(main);
  if (heading) sayWhere(heading);
}

/** Place of a removed element: its parent and its previous sibling. */
interface Gap {
  place: Node;
  before: Node | null;
}

function gapOf(lost: Node, records: MutationRecord[]): Gap {
  let gap: Gap = { place: lost, before: null };
  for (const { target, previousSibling, removedNodes } of records)
    for (const gone of removedNodes)
      if (gone.contains(gap.place)) gap = { place: target, before: previousSibling };
      else if (gone === gap.before) gap.before = previousSibling;
  return gap;
}

/** Moves the focus to a message field beside the gap, otherwise to the next control or the heading. */
function goOnFrom({ place: from, before }: Gap) {
  let place = from instanceof Element ? from : from.parentElement;
  const field = place?.closest("[data-writes]")?.querySelector("textarea");
  if (field) return goOnAt(field);
  const follows = (stop: Element) =>
    !before || before.compareDocumentPosition(stop) === Node.DOCUMENT_POSITION_FOLLOWING;
  for (; place && !place.matches(whole) && !place.querySelector("h1"); place = place.parentElement) {
    const stops = [...place.querySelectorAll<HTMLElement>(controls())].filter(isSeen);
    const next = stops.find(follows) ?? stops.find((stop) => before!.contains(stop)) ?? stops.at(-1);
    // Doesn't scroll back to it if the user has scrolled on in a long list.
    if (next) return goOnAt(next, null, { preventScroll: true });
    if (place.matches("[popover][tabindex]")) return (place as HTMLElement).focus(); // still open, must get Escape
  }
  const page = place?.closest(whole);
  if (page) toHeading(page);
  else begin();
}

/**
 * Moves the focus when the focused element is removed, such as a button after its action. Otherwise keys would go
 * nowhere and screen readers would fall silent. Returns a function that stops it.
 */
export function keepFocus(): () => void {
  let last: Element | undefined;
  const note = ({ target }: FocusEvent) => {
    last = target as Element;
    if (last !== opening) opening = undefined;
  };
  // A click on the background removes the focus on purpose.
  const leave = () =>
    setTimeout(() => document.activeElement === document.body && last?.isConnected && (last = undefined));
  const watch = new MutationObserver((records) => {
    // Moves on to the heading once that is rendered. Not if only a click on text has focused the page: the user may be
    // selecting it.
    if (opening && document.activeElement === opening) begin();
    if (!last || last.isConnected) return;
    const gap = gapOf(last, records);
    last = undefined;
    // Dialogs, menus and questions set the focus themselves, so they come first.
    setTimeout(() => document.activeElement === document.body && goOnFrom(gap));
  });
  document.addEventListener("click", notePress, true);
  document.addEventListener("focusin", note);
  document.addEventListener("focusout", leave);
  watch.observe(document.body, { childList: true, subtree: true });
  return () => {
    document.removeEventListener("click", notePress, true);
    document.removeEventListener("focusin", note);
    document.removeEventListener("focusout", leave);
    watch.disconnect();
  };
}
