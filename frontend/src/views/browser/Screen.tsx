import { type KeyboardEvent, type PointerEvent, type WheelEvent, useEffect, useMemo, useRef, useState } from "react";
import { listen } from "../../bridge/events";
import { MenuPopover } from "../../components/Menu";
import { browserAction } from "./browser";
import css from "./browser.module.css";
import { type PageEvent, createSender, keyEvent, modifiersOf } from "./input";

interface Option {
  label: string;
  group?: string;
  disabled: boolean;
}

interface List {
  chosen: number;
  options: Option[];
}

interface Props {
  agentId: string;
  label: string;
  /** Handles a browser shortcut such as "Mod+L". Returns false if the keys have no meaning. */
  onShortcut: (keys: string) => boolean;
}

const buttons = ["left", "middle", "right"];
const shortcutOf = (event: KeyboardEvent) =>
  `${event.ctrlKey || event.metaKey ? "Mod+" : ""}${event.altKey ? "Alt+" : ""}${event.key.length === 1 ? event.key.toUpperCase() : event.key}`;

/** Draws the newest frame as soon as the previous one is drawn. */
function useFrames(agentId: string, canvas: React.RefObject<HTMLCanvasElement | null>) {
  useEffect(() => {
    const image = new Image();
    let newest = 0;
    let drawn = -1; // unequal to `newest`, so that a frame from before the listener is fetched
    let busy = false;
    const draw = async () => {
      if (busy) return;
      busy = true;
      while (drawn !== newest) {
        drawn = newest;
        image.src = `/browser/${agentId}/${newest}`;
        const target = canvas.current;
        if (
          !(await image.decode().then(
            () => true,
            () => false,
          )) ||
          !target
        )
          continue;
        if (target.width !== image.naturalWidth) target.width = image.naturalWidth;
        if (target.height !== image.naturalHeight) target.height = image.naturalHeight;
        target.getContext("2d")?.drawImage(image, 0, 0);
      }
      busy = false;
    };
    void draw();
    return listen("tavrel:browser-picture", (picture) => {
      if (picture.agentId !== agentId) return;
      newest = picture.number;
      void draw();
    });
  }, [agentId, canvas]);
}

/**
 * Copies text from the page to the clipboard. The text arrives after the key press, when the web view no longer allows
 * the app to copy, so the clipboard gets a promise of it beforehand.
 */
function createClipboard() {
  let resolveCopied: ((text: Blob) => void) | undefined;
  return {
    expect() {
      const copied = new Promise<Blob>((resolve, reject) => {
        resolveCopied = resolve;
        setTimeout(() => {
          if (resolveCopied === resolve) resolveCopied = undefined; // there was nothing to copy
          reject();
        }, 1000);
      });
      copied.catch(() => undefined);
      navigator.clipboard?.write([new ClipboardItem({ "text/plain": copied })]).catch(() => undefined);
    },
    copy(text: string) {
      if (resolveCopied) resolveCopied(new Blob([text], { type: "text/plain" }));
      else navigator.clipboard?.writeText(text).catch(() => undefined);
      resolveCopied = undefined;
    },
  };
}

/** The picture of a web page. Forwards pointer, keyboard and clipboard input to the page. */
export function Screen({ agentId, label, onShortcut }: Props) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const keys = useRef<HTMLTextAreaElement>(null);
  const listAnchor = useRef<HTMLElement>(null);
  const lastPress = useRef({ at: 0, x: 0, y: 0, count: 0 });
  const [list, setList] = useState<List>();
  const [cursor, setCursor] = useState("default");
  const clipboard = useMemo(createClipboard, []);
  const send = useMemo(
    () =>
      createSender(
        (events) => browserAction<List | null>("input", agentId, { events }),
        (answer) => answer && setList(answer),
      ),
    [agentId],
  );
  useFrames(agentId, canvas);
  useEffect(
    () =>
      listen("tavrel:browser-page", ({ agentId: id, told }) => {
        if (id !== agentId) return;
        if (told.cursor && /^[a-z-]+$/.test(told.cursor)) setCursor(told.cursor);
        if (told.copied) clipboard.copy(told.copied);
      }),
    [agentId, clipboard],
  );

  const point = (event: PointerEvent | WheelEvent): Partial<PageEvent> => {
    const { left, top } = canvas.current!.getBoundingClientRect();
    return { x: event.clientX - left, y: event.clientY - top, buttons: event.buttons, modifiers: modifiersOf(event) };
  };
  const press = (event: PointerEvent) => {
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    const at = point(event);
    const last = lastPress.current;
    const isRepeated = event.timeStamp - last.at < 500 && Math.hypot(at.x! - last.x, at.y! - last.y) < 5;
    lastPress.current = { at: event.timeStamp, x: at.x!, y: at.y!, count: isRepeated ? last.count + 1 : 1 };
    // Positions the suggestions of an input method, and a list that opens.
    for (const element of [keys.current!, listAnchor.current!])
      Object.assign(element.style, { left: `${at.x}px`, top: `${at.y}px` });
    keys.current!.focus({ preventScroll: true });
    void send({ kind: "press", ...at, button: buttons[event.button], clickCount: lastPress.current.count });
  };
  const release = (event: PointerEvent) =>
    void send({
      kind: "release",
      ...point(event),
      button: buttons[event.button],
      clickCount: lastPress.current.count,
    });

  const key = (event: KeyboardEvent, down: boolean) => {
    // The first key of an input method, and a dead key, must reach the text field.
    if (event.nativeEvent.isComposing || event.keyCode === 229 || event.key === "Dead") return;
    const keys = shortcutOf(event);
    if (keys === "Mod+K" || keys === "Mod+V") return;
    event.preventDefault();
    event.stopPropagation();
    if (down && onShortcut(keys)) return;
    if (down && (keys === "Mod+C" || keys === "Mod+X")) clipboard.expect();
    void send(keyEvent(event.nativeEvent, down));
  };
  const write = (text: string, unfinished?: boolean) => void send({ kind: "text", text, unfinished });

  return (
    <div
      className={css.screen}
      style={{ cursor }}
      onPointerMove={(event) => void send({ kind: "move", ...point(event), button: "none" })}
      onPointerDown={press}
      onPointerUp={release}
      onContextMenu={(event) => event.preventDefault()}
      onWheel={(event) => void send({ kind: "wheel", ...point(event), deltaX: event.deltaX, deltaY: event.deltaY })}
    >
      <canvas ref={canvas} aria-hidden />
      <textarea
        ref={keys}
        aria-label={label}
        spellCheck={false}
        onKeyDown={(event) => key(event, true)}
        onKeyUp={(event) => key(event, false)}
        onPaste={(event) => {
          event.preventDefault();
          write(event.clipboardData.getData("text/plain"));
        }}
        onCompositionUpdate={(event) => write(event.data, true)}
        onCompositionEnd={(event) => {
          write(event.data);
          event.currentTarget.value = "";
        }}
        onInput={(event) => {
          const { isComposing, inputType } = event.nativeEvent as InputEvent;
          if (isComposing || inputType.includes("Composition")) return;
          write(event.currentTarget.value);
          event.currentTarget.value = "";
        }}
      />
      <i ref={listAnchor} aria-hidden />
      {list && (
        <MenuPopover
          anchor={listAnchor.current!}
          onClose={() => setList(undefined)}
          items={list.options.map(({ label, group, disabled }, index) => ({
            label: label || "–",
            hint: group,
            disabled,
            checked: index === list.chosen,
            onChoose: () => browserAction("choose", agentId, { index }),
          }))}
        />
      )}
    </div>
  );
}
