/** User input on the picture of a page, in the format that the back end forwards to the page. */
export interface PageEvent {
  kind: "move" | "press" | "release" | "wheel" | "key" | "text";
  x?: number;
  y?: number;
  button?: string;
  buttons?: number;
  clickCount?: number;
  deltaX?: number;
  deltaY?: number;
  modifiers?: number;
  down?: boolean;
  key?: string;
  code?: string;
  windowsVirtualKeyCode?: number;
  autoRepeat?: boolean;
  text?: string;
  /** The input method is still composing the text. */
  unfinished?: boolean;
}

type Modifiers = Pick<KeyboardEvent, "altKey" | "ctrlKey" | "metaKey" | "shiftKey">;

export const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers) =>
  (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0);

/**
 * Returns the text that a key types. Keys with Ctrl or Alt are commands, except with AltGr, which some systems report
 * as both.
 */
export function typedText(event: Modifiers & Pick<KeyboardEvent, "key" | "getModifierState">): string {
  if (event.key === "Enter") return "\r";
  if ([...event.key].length !== 1) return "";
  if (event.getModifierState("AltGraph")) return event.key;
  return event.ctrlKey || event.altKey || event.metaKey ? "" : event.key;
}

export function keyEvent(event: KeyboardEvent, down: boolean): PageEvent {
  const text = down ? typedText(event) : "";
  return {
    kind: "key",
    down,
    key: event.key,
    code: event.code,
    windowsVirtualKeyCode: event.keyCode,
    autoRepeat: event.repeat,
    modifiers:
      text && text !== "\r"
        ? modifiersOf({ ...pickModifiers(event), ctrlKey: false, altKey: false })
        : modifiersOf(event),
    ...(text && { text }),
  };
}

const pickModifiers = ({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): Modifiers => ({
  altKey,
  ctrlKey,
  metaKey,
  shiftKey,
});

/** Merges queued events: consecutive moves into the last one, consecutive wheel events into their sum. */
export function mergeEvents(events: readonly PageEvent[]): PageEvent[] {
  const result: PageEvent[] = [];
  for (const event of events) {
    const last = result.at(-1);
    if (last?.kind === "move" && event.kind === "move") result[result.length - 1] = event;
    else if (last?.kind === "wheel" && event.kind === "wheel")
      result[result.length - 1] = {
        ...event,
        deltaX: last.deltaX! + event.deltaX!,
        deltaY: last.deltaY! + event.deltaY!,
      };
    else result.push(event);
  }
  return result;
}

/** Sends events in order, and the next ones only after the last were answered. */
export function createSender<Answer>(
  send: (events: PageEvent[]) => Promise<Answer>,
  onAnswer: (answer: Answer) => void,
) {
  let waiting: PageEvent[] = [];
  let busy = false;
  return async (...events: PageEvent[]) => {
    waiting.push(...events);
    if (busy) return;
    busy = true;
    while (waiting.length > 0) {
      const next = mergeEvents(waiting);
      waiting = [];
      // Errors are ignored: a closed browser is noticed by its tabs.
      const answer = await send(next).catch(() => undefined);
      if (answer !== undefined) onAnswer(answer);
    }
    busy = false;
  };
}
