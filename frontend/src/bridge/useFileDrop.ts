import { useEffect, useRef, useState } from "react";
import { listen } from "./events";

/** The part of a view that takes what is dropped on it for itself. */
export const takerAt = (x = 0, y = 0) => document.elementFromPoint(x, y)?.closest<HTMLElement>("[data-takes-drops]");

/** For a view that takes files: says whether files are held over the window, and hands over the dropped paths. */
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
        // Behind the lock the view is still there, and takes nothing from anybody.
        if (document.querySelector("[inert]") || (payload && takerAt(payload.x, payload.y))) return;
        drop.current(payload?.paths ?? []);
      }),
    ];
    return () => ends.forEach((end) => end());
  }, []);
  return over;
}
