import { isInAppWindow } from "../bridge/call";
import { matchesShortcut } from "./actions";

type Field = HTMLInputElement | HTMLTextAreaElement;

interface State {
  text: string;
  start: number | null;
  end: number | null;
}

interface History {
  /** The text after the user's last change. */
  text: string;
  past: State[];
  future: State[];
  /** Kind and time of the last change. */
  kind?: string;
  time: number;
}

/** Milliseconds after which typing counts as another change. */
const typingPause = 1000;
const maxChanges = 200;

const histories = new WeakMap<Field, History>();

/** Returns the text field of an event. The texts of password fields must not be kept. */
const fieldOf = ({ target }: Event) =>
  (target instanceof HTMLInputElement && target.type !== "password") || target instanceof HTMLTextAreaElement
    ? target
    : undefined;

const stateOf = ({ value, selectionStart, selectionEnd }: Field): State => ({
  text: value,
  start: selectionStart,
  end: selectionEnd,
});

function historyOf(field: Field): History {
  const known = histories.get(field);
  if (known?.text === field.value) return known;
  // The app has changed the text. What it added, such as a template or dictated words, can be undone. Otherwise, the
  // history ends, so that a sent message doesn't come back.
  const before = known?.text ?? "";
  const { length } = before;
  const isAddition = known && field.value.startsWith(before.trimEnd());
  const past = isAddition ? [...known.past, { text: before, start: length, end: length }] : [];
  const history = { text: field.value, past, future: [], time: 0 };
  histories.set(field, history);
  return history;
}

function restore(field: Field, { text, start, end }: State) {
  // React only notices a change that was made through the prototype.
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value")!.set!.call(field, text);
  if (start !== null) field.setSelectionRange(start, end);
  field.dispatchEvent(new InputEvent("input", { bubbles: true }));
}

/**
 * Lets the usual keys undo and redo changes in text fields, which WebKitGTK leaves to the app. Its own command for this
 * mixes up the text after the app has changed it. Returns a function that stops this.
 */
export function handleUndoKeys(): () => void {
  const startHistory = (event: Event) => {
    const field = fieldOf(event);
    if (field) historyOf(field);
  };
  const recordChange = (event: Event) => {
    const field = fieldOf(event);
    const { isComposing, inputType = "insertText" } = event as InputEvent;
    if (!field || isComposing) return;
    // Text that is dragged within the field is deleted before this event, but reported as deleted only after it.
    if (inputType === "insertFromDrop" && histories.get(field)?.kind === "deleteByDrag") return;
    const history = historyOf(field);
    const replacesText = field.selectionStart !== field.selectionEnd;
    if (replacesText || history.kind !== inputType || event.timeStamp - history.time > typingPause)
      history.past = [...history.past.slice(-maxChanges), stateOf(field)];
    Object.assign(history, { future: [], kind: inputType, time: event.timeStamp });
  };
  const updateText = (event: Event) => {
    const history = histories.get(event.target as Field);
    if (history) history.text = (event.target as Field).value;
  };
  const handleKey = (event: KeyboardEvent) => {
    const isRedo = matchesShortcut("Mod+Shift+Z", event) || matchesShortcut("Mod+Y", event);
    const field = fieldOf(event);
    if (!field || !(isRedo || matchesShortcut("Mod+Z", event))) return;
    event.preventDefault();
    const history = historyOf(field);
    const [from, to] = isRedo ? [history.future, history.past] : [history.past, history.future];
    let state;
    do state = from.pop();
    while (state?.text === field.value); // such as after Backspace at the beginning
    if (!state) return;
    to.push(stateOf(field));
    history.kind = undefined;
    restore(field, state);
  };
  if (!isInAppWindow()) return () => undefined;
  // Some views stop the key events of their text fields, so this listener runs in the capture phase.
  const listeners = [
    ["focusin", startHistory],
    ["beforeinput", recordChange],
    ["compositionstart", recordChange],
    ["input", updateText],
    ["keydown", handleKey],
  ] as [string, (event: Event) => void][];
  listeners.forEach(([name, handler]) => window.addEventListener(name, handler, name === "keydown"));
  return () => listeners.forEach(([name, handler]) => window.removeEventListener(name, handler, name === "keydown"));
}
