import { useEffect, useRef, useState } from "react";
import { listen } from "./events";

/** Returns the element at this position that handles drops by itself, if any. */
export const takerAt = (x = 0, y = 0) => document.elementFromPoint(x, y)?.closest<HTMLElement>("[data-takes-drops]");

/**
 * Calls `onDrop` with the paths of files dropped on the view. Returns whether files are being dragged over the window.
 */
export function useFileDrop(onDrop: (paths: string[]) => void): boolean {
  const [over, setOver] = useState(false);
  const drop = useRef(onDrop);
  drop.current = onDrop;
  useEffect(() => {
    const ends = [
      listen("tavrel:drag-enter", () => setOver(true)),
      listen("tavrel:drag-leave", () => setOver(false)),
      listen("tavrel:drag-drop", (payload) => {
        setOver(false);
        // Ignore drops while the window is locked, and those that another element handles by itself.
        if (document.querySelector("[inert]") || (payload && takerAt(payload.x, payload.y))) return;
        drop.current(payload?.paths ?? []);
      }),
    ];
    return () => ends.forEach((end) => end());
  }, []);
  return over;
}
