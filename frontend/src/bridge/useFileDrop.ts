import { useEffect, useRef, useState } from "react";
import { listen } from "./events";

/** Returns the element at this position that handles drops by itself, if any. */
export const dropTargetAt = (x = 0, y = 0) =>
  document.elementFromPoint(x, y)?.closest<HTMLElement>("[data-takes-drops]");

/**
 * Calls `onDrop` with the paths of files dropped on the view. Returns whether files are being dragged over the window.
 */
export function useFileDrop(onDrop: (paths: string[]) => void): boolean {
  const [over, setOver] = useState(false);
  const drop = useRef(onDrop);
  drop.current = onDrop;
  useEffect(() => {
    const cleanups = [
      listen("tavrel:drag-enter", () => setOver(true)),
      listen("tavrel:drag-leave", () => setOver(false)),
      listen("tavrel:drag-drop", (payload) => {
        setOver(false);
        // Ignore drops while the window is locked, and those that another element handles by itself.
        if (document.querySelector("[inert]") || (payload && dropTargetAt(payload.x, payload.y))) return;
        drop.current(payload?.paths ?? []);
      }),
    ];
    return () => cleanups.forEach((cleanUp) => cleanUp());
  }, []);
  return over;
}

/**
 * Handles pasting of files that were copied in a file manager. WebKitGTK doesn't give the page their paths, so the app
 * is asked for them. It sends them as if they had been dropped on the element. Returns a function that stops this.
 */
export function handlePastedFiles(): () => void {
  const paste = (event: ClipboardEvent) => {
    const data = event.clipboardData!;
    const pasteHandler = window.webkit?.messageHandlers?.paste;
    if (!pasteHandler || !data.types.includes("text/uri-list") || data.getData("text/uri-list")) return;
    if (document.querySelector("dialog[open]")) return; // the view behind it must not receive them
    const target = event.target as Element;
    // Text fields that don't write a message receive the paths as text, such as the one for a project's folder.
    if (target.matches("input, textarea") && !target.closest("[data-writes]")) return;
    event.preventDefault();
    event.stopPropagation();
    const { x, y, width, height } = target.getBoundingClientRect();
    pasteHandler.postMessage({ x: x + width / 2, y: y + height / 2 });
  };
  document.addEventListener("paste", paste, true);
  return () => document.removeEventListener("paste", paste, true);
}
