import { speak } from "../bridge/call";

/** Whether the keyboard is still there, or where something has gone. */
export function hasFocus(place: Element | null) {
  const at = document.activeElement;
  return at === document.body || place?.contains(at) === true;
}

/** Whether the last press of a button was one of the mouse or a finger. A screen reader's counts as the keyboard's. */
let byHand = false;
const notePress = ({ detail }: MouseEvent) => void (byHand = detail > 0);

const pause = 500;
const takesPresses = "button, a, [type=checkbox], [type=radio]";

/**
 * Where the keyboard goes on when a press has done its work, and what was pressed may be gone. Whoever has gone
 * elsewhere meanwhile stays there: their next key would be taken by what they don't look at.
 *
 * What comes next takes no press that was meant for something else. Many people press twice, or hold the key. And after
 * the mouse nobody looks where the focus is, so that Space, which is to scroll, would press: then the card gets it.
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

// For a field a phone would bring up its keyboard.
const fields = () => (matchMedia("(pointer: coarse)").matches ? "" : ", input:not(:disabled), textarea:not(:disabled)");
const controls = () => `a[href], button:not(:disabled), [tabindex='0']${fields()}`;
const isSeen = (element: Element) => element.getClientRects().length > 0;

/** A page, a dialog: what one doesn't leave by itself. */
const whole = "main, [role=main], dialog";

/** A page that has the focus because its heading was not there yet. */
let opening: Element | undefined;

function toHeading(place: Element): HTMLElement | undefined {
  const heading = [...place.querySelectorAll<HTMLElement>("h1, dialog h2")].find(isSeen);
  const next = heading ?? (place as HTMLElement);
  opening = heading ? undefined : place;
  next.tabIndex = -1;
  next.focus({ preventScroll: true });
  return heading;
}

/** The window's title as it was read out last: that of the place from where one came, or where one is. */
let title = "";
export const noteTitle = () => void (title = document.title);

/** When a dialog was closed last. */
let closed = -Infinity;
export const noteClosed = () => void (closed = performance.now());

/**
 * A new title is read out by itself, but for a screen reader that still takes a closed dialog for the window. Where the
 * title stays, not every screen reader says what has the focus.
 */
const sayWhere = (heading: HTMLElement) =>
  setTimeout(() => {
    if (document.title === title || performance.now() - closed < 2 * pause) speak(heading.textContent);
    noteTitle();
  });

/** Whoever goes by keyboard or by ear goes on at the heading, unless the view has a better place for them. */
export function begin() {
  const main = document.querySelector("main, [role=main]");
  const at = document.activeElement;
  if (!main || (at !== main && main.contains(at) && isSeen(at!))) return;
  const heading = toHeading(main);
  if (heading) sayWhere(heading);
}

/** Where something stood that is gone: in what, and behind what. */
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

/** Where one writes, if it was beside the text; else what stands there now or comes next, or the heading. */
function goOnFrom({ place: from, before }: Gap) {
  let place = from instanceof Element ? from : from.parentElement;
  const field = place?.closest("[data-writes]")?.querySelector("textarea");
  if (field) return goOnAt(field);
  const follows = (stop: Element) =>
    !before || before.compareDocumentPosition(stop) === Node.DOCUMENT_POSITION_FOLLOWING;
  for (; place && !place.matches(whole) && !place.querySelector("h1"); place = place.parentElement) {
    const stops = [...place.querySelectorAll<HTMLElement>(controls())].filter(isSeen);
    const next = stops.find(follows) ?? stops.find((stop) => before!.contains(stop)) ?? stops.at(-1);
    // Who scrolls on in a long list leaves behind what they pressed, and is not to be taken back to it.
    if (next) return goOnAt(next, null, { preventScroll: true });
    if (place.matches("[popover][tabindex]")) return (place as HTMLElement).focus(); // still open, and hears Escape
  }
  const page = place?.closest(whole);
  if (page) toHeading(page);
  else begin();
}

/**
 * What disappears while it has the focus, such as a button that has done its work, hands it on: otherwise the next key
 * would reach nobody, and a screen reader would fall silent. Returns what ends it.
 */
export function keepFocus(): () => void {
  let last: Element | undefined;
  const note = ({ target }: FocusEvent) => {
    last = target as Element;
    if (last !== opening) opening = undefined;
  };
  // Whoever presses beside everything has left it.
  const leave = () =>
    setTimeout(() => document.activeElement === document.body && last?.isConnected && (last = undefined));
  const watch = new MutationObserver((records) => {
    // Whoever has pressed on words has the focus there, too, and may be marking them.
    if (opening && document.activeElement === opening) begin();
    if (!last || last.isConnected) return;
    const gap = gapOf(last, records);
    last = undefined;
    // Dialogs, menus and questions know better where to go on, and say so first.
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
