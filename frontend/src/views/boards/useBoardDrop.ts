import { useEffect, useRef } from "react";
import { trackAddition } from "../../bridge/pendingAdditions";
import { boardAction } from "../../bridge/boards";
import { type FileDrag, listen } from "../../bridge/events";
import { dropTargetAt } from "../../bridge/useFileDrop";
import { report } from "../../components/Toast";
import { type DropPosition, addToBoard } from "./addToBoard";
import { type DroppedItem, readPastedItems, readDataTransfer } from "./droppedItems";

/** Marks an element as a drop target for the board, whether it shows the whole board or only its tile. */
export const boardDropTarget = (id: string) => ({ "data-takes-drops": id });

/**
 * Adds files, pictures, links and texts that are dropped on any visible board or pasted into the open one. `positionAt`
 * returns the position at which something was dropped on the open board.
 */
export function useBoardDrop(open?: { id: string; positionAt: (x: number, y: number) => DropPosition }) {
  const latest = useRef(open);
  latest.current = open;
  useEffect(() => {
    let highlighted: HTMLElement | null | undefined;
    const highlight = (element?: HTMLElement | null) => {
      if (element === highlighted) return;
      highlighted?.removeAttribute("data-over");
      element?.setAttribute("data-over", "");
      highlighted = element;
    };
    const isBusy = () => document.querySelector("dialog[open], [inert]") !== null;
    const highlightTargetAt = (x: number, y: number) => {
      highlight(isBusy() ? undefined : dropTargetAt(x, y));
      return highlighted;
    };
    const drop = (x: number, y: number, items: () => DroppedItem[] | Promise<DroppedItem[]>) => {
      const board = highlightTargetAt(x, y)?.dataset.takesDrops;
      highlight();
      if (!board) return false;
      const position = board === latest.current?.id ? latest.current.positionAt(x, y) : {};
      trackAddition(async () => addToBoard(board, await items(), position)).catch(report);
      return true;
    };

    const cleanups = [
      ...(["tavrel:drag-enter", "tavrel:drag-over"] as const).map((name) =>
        listen(name, ({ x, y }: FileDrag) => void highlightTargetAt(x, y)),
      ),
      listen("tavrel:drag-leave", () => highlight()),
      listen("tavrel:drag-drop", ({ paths, x, y }) => {
        drop(x, y, async () => {
          const files = await boardAction("pictureFiles", { paths });
          return files.map((path) => ({ kind: "file", path }));
        });
      }),
    ];

    // Everything except files arrives as DOM events.
    const handleDragOver = (event: DragEvent) =>
      highlightTargetAt(event.clientX, event.clientY) && event.preventDefault();
    const handleDragLeave = (event: DragEvent) => !event.relatedTarget && highlight();
    const handleDrop = (event: DragEvent) => {
      const { clientX, clientY, dataTransfer } = event;
      if (dataTransfer && drop(clientX, clientY, () => readDataTransfer(dataTransfer))) event.preventDefault();
    };
    const handlePaste = (event: ClipboardEvent) => {
      const isWriting = (event.target as HTMLElement).closest?.("input, textarea");
      if (!latest.current || !event.clipboardData || isWriting || isBusy()) return;
      const { id } = latest.current;
      event.preventDefault();
      readPastedItems(event.clipboardData).then((items) => addToBoard(id, items), report);
    };
    document.addEventListener("dragover", handleDragOver);
    document.addEventListener("dragleave", handleDragLeave);
    document.addEventListener("drop", handleDrop);
    document.addEventListener("paste", handlePaste);
    return () => {
      highlight();
      cleanups.forEach((cleanUp) => cleanUp());
      document.removeEventListener("dragover", handleDragOver);
      document.removeEventListener("dragleave", handleDragLeave);
      document.removeEventListener("drop", handleDrop);
      document.removeEventListener("paste", handlePaste);
    };
  }, []);
}
