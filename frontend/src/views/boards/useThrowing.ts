import { useEffect, useRef } from "react";
import { untilAdded } from "../../bridge/adding";
import { act } from "../../bridge/boards";
import { type Dragged, listen } from "../../bridge/events";
import { takerAt } from "../../bridge/useFileDrop";
import { report } from "../../parts/Toast";
import { type Fallen, throwOn } from "./adding";
import { type Thrown, readPasted, readThrown } from "./thrown";

/** Marks an element as a drop target for the board, whether it shows the whole board or only its tile. */
export const asBoard = (id: string) => ({ "data-takes-drops": id });

/**
 * Adds files, pictures, links and texts that are dropped on any visible board or pasted into the open one. `placeOf`
 * returns the position at which something was dropped on the open board.
 */
export function useThrowing(open?: { id: string; placeOf: (x: number, y: number) => Fallen }) {
  const latest = useRef(open);
  latest.current = open;
  useEffect(() => {
    let marked: HTMLElement | null | undefined;
    const mark = (element?: HTMLElement | null) => {
      if (element === marked) return;
      marked?.removeAttribute("data-over");
      element?.setAttribute("data-over", "");
      marked = element;
    };
    const isBusy = () => document.querySelector("dialog[open], [inert]") !== null;
    const over = (x: number, y: number) => {
      mark(isBusy() ? undefined : takerAt(x, y));
      return marked;
    };
    const drop = (x: number, y: number, things: () => Thrown[] | Promise<Thrown[]>) => {
      const board = over(x, y)?.dataset.takesDrops;
      mark();
      if (!board) return false;
      const fallen = board === latest.current?.id ? latest.current.placeOf(x, y) : {};
      untilAdded(async () => throwOn(board, await things(), fallen)).catch(report);
      return true;
    };

    const ends = [
      ...(["tavrel:drag-enter", "tavrel:drag-over"] as const).map((name) =>
        listen(name, ({ x, y }: Dragged) => void over(x, y)),
      ),
      listen("tavrel:drag-leave", () => mark()),
      listen("tavrel:drag-drop", ({ paths, x, y }) => {
        drop(x, y, async () => {
          const files = await act("pictureFiles", { paths });
          return files.map((path) => ({ kind: "file", path }));
        });
      }),
    ];

    // Everything except files arrives as DOM events.
    const follow = (event: DragEvent) => over(event.clientX, event.clientY) && event.preventDefault();
    const leave = (event: DragEvent) => !event.relatedTarget && mark();
    const take = (event: DragEvent) => {
      const { clientX, clientY, dataTransfer } = event;
      if (dataTransfer && drop(clientX, clientY, () => readThrown(dataTransfer))) event.preventDefault();
    };
    const paste = (event: ClipboardEvent) => {
      const isWriting = (event.target as HTMLElement).closest?.("input, textarea");
      if (!latest.current || !event.clipboardData || isWriting || isBusy()) return;
      const { id } = latest.current;
      event.preventDefault();
      readPasted(event.clipboardData).then((things) => throwOn(id, things), report);
    };
    document.addEventListener("dragover", follow);
    document.addEventListener("dragleave", leave);
    document.addEventListener("drop", take);
    document.addEventListener("paste", paste);
    return () => {
      mark();
      ends.forEach((end) => end());
      document.removeEventListener("dragover", follow);
      document.removeEventListener("dragleave", leave);
      document.removeEventListener("drop", take);
      document.removeEventListener("paste", paste);
    };
  }, []);
}
