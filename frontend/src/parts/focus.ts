/** Whether the keyboard is still there, or where something has gone. */
export function hasFocus(place: Element | null) {
  const at = document.activeElement;
  return at === document.body || place?.contains(at) === true;
}

/**
 * Where the keyboard goes on after something that took a moment. Whoever has gone elsewhere meanwhile stays there:
 * their next key would be taken by what they don't look at.
 */
export function goOnAt(next: HTMLElement | null | undefined, from: Element | null, options?: FocusOptions) {
  if (hasFocus(from)) next?.focus(options);
}

const pause = 500;

/**
 * Gives the focus to what comes next. That takes no press which was meant for what is gone: many people press twice, or
 * hold the key.
 */
export function handOn(next: HTMLElement, options?: FocusOptions) {
  next.focus(options);
  if (next.matches("input, textarea")) return;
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

function toHeading(place: Element) {
  const heading = [...place.querySelectorAll<HTMLElement>("h1, dialog h2")].find(isSeen);
  const next = heading ?? (place as HTMLElement);
  opening = heading ? undefined : place;
  next.tabIndex = -1;
  next.focus({ preventScroll: true });
}

/** Whoever goes by keyboard or by ear goes on at the heading, unless the view has a better place for them. */
export function begin() {
  const main = document.querySelector("main, [role=main]");
  const at = document.activeElement;
  if (main && (at === main || !main.contains(at) || !isSeen(at!))) toHeading(main);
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
  if (field) return field.focus();
  const follows = (stop: Element) =>
    !before || before.compareDocumentPosition(stop) === Node.DOCUMENT_POSITION_FOLLOWING;
  for (; place && !place.matches(whole) && !place.querySelector("h1"); place = place.parentElement) {
    const stops = [...place.querySelectorAll<HTMLElement>(controls())].filter(isSeen);
    const next = stops.find(follows) ?? stops.find((stop) => before!.contains(stop)) ?? stops.at(-1);
    // Who scrolls on in a long list leaves behind what they pressed, and is not to be taken back to it.
    if (next) return handOn(next, { preventScroll: true });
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
  document.addEventListener("focusin", note);
  document.addEventListener("focusout", leave);
  watch.observe(document.body, { childList: true, subtree: true });
  return () => {
    document.removeEventListener("focusin", note);
    document.removeEventListener("focusout", leave);
    watch.disconnect();
  };
}
