import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { CardPosition } from "../../bridge/boards";
import { type Spot, arrange, originalBoardWidth, widthOf } from "./placement";

export interface Arrangement {
  /** The list element. Its children are the cards, each with its id in `data-id`. */
  list: RefObject<HTMLUListElement | null>;
  width: number;
  /** Cards are where the user has placed them. False if they are in columns, also because the board is too narrow. */
  free: boolean;
  elementOf: (id: string) => HTMLElement | undefined;
  spotOf: (id: string) => Spot;
  /** Shows the cards in another order while one is dragged. */
  previewOrder: (ids: readonly string[], draggedId: string) => void;
  /** Moves each card to its proper position. */
  applyLayout: () => void;
}

/** Minimum board width in pixels for free placement. On narrower boards, cards fit only one word per line. */
const minBoardWidth = 640;
/** Returns the scale of cards on a board of this width. */
const cardScale = (width: number) => Math.min(1, Math.max(0.68, width / 1000));

/** Positions the cards without React, since it needs their heights and moves all of them while one is dragged. */
export function useArrangement(
  ids: readonly string[],
  isFree: boolean,
  positionOf: (id: string) => CardPosition | undefined,
  tiltOf: (id: string) => number,
  dependencies: readonly unknown[],
): Arrangement {
  const list = useRef<HTMLUListElement>(null);
  const [width, setWidth] = useState(0);
  const spots = useRef(new Map<string, Spot>());
  const elements = () => [...(list.current!.children as Iterable<HTMLElement>)];
  const free = isFree && width >= minBoardWidth;

  const positionCards = (
    order: readonly string[],
    heightOf: (id: string) => { height: number; heightOn?: (boardWidth: number) => number },
    draggedId?: string,
  ) => {
    const next = arrange(
      order.map((id) => ({ ...heightOf(id), position: free ? positionOf(id) : undefined })),
      width,
    );
    spots.current = new Map(order.map((id, index) => [id, next[index]!]));
    for (const element of elements()) {
      const { left, top, width, height } = spots.current.get(element.dataset.id!)!;
      if (element.dataset.id === draggedId) continue;
      // Smaller cards are above larger ones, so that none is completely hidden.
      const zIndex = String(Math.round(1e7 / (width * height + 1)));
      Object.assign(element.style, { left: `${left}px`, top: `${top}px`, zIndex });
    }
    list.current!.style.height = `${Math.max(0, ...next.map(({ top, height }) => top + height))}px`;
  };
  const applyLayout = () => {
    if (!width) return;
    list.current!.dataset.measured = "";
    for (const element of elements()) {
      const id = element.dataset.id!;
      const tilt = free && tiltOf(id);
      element.style.width = `${widthOf(free ? positionOf(id) : undefined, width)}px`;
      element.style.rotate = tilt ? `${tilt}deg` : "";
    }
    const heightsOn = (boardWidthOf: (id: string) => number) => {
      for (const element of elements()) {
        const board = boardWidthOf(element.dataset.id!);
        element.style.setProperty("--smaller", String((cardScale(board) * width) / board));
      }
      return new Map(elements().map((element) => [element.dataset.id!, element.offsetHeight]));
    };
    // Measures each card only at the width where the user placed it: a layout for every width would take seconds.
    const measuredBoardWidth = (id: string) => {
      const position = free ? positionOf(id) : undefined;
      return position ? Math.max(originalBoardWidth(position), width) : width;
    };
    const own = ids.some((id) => measuredBoardWidth(id) > width) ? heightsOn(measuredBoardWidth) : undefined;
    const heights = heightsOn(() => width);
    positionCards(ids, (id) => {
      const height = heights.get(id)!;
      return { height, heightOn: (board) => (board > width ? own?.get(id) : undefined) ?? height };
    });
  };
  useLayoutEffect(applyLayout, [width, isFree, ...dependencies]);

  const latest = useRef(applyLayout);
  latest.current = applyLayout;
  useLayoutEffect(() => {
    const measure = () => setWidth(list.current!.clientWidth);
    measure();
    const watch = new ResizeObserver(measure);
    watch.observe(list.current!);
    // The height of texts changes when the fonts are loaded.
    if (document.fonts?.status === "loading") void document.fonts.ready.then(() => list.current && latest.current());
    return () => watch.disconnect();
  }, []);

  return {
    list,
    width,
    free,
    elementOf: (id) => elements().find((element) => element.dataset.id === id),
    spotOf: (id) => spots.current.get(id)!,
    previewOrder: (order, draggedId) => {
      const before = spots.current;
      positionCards(order, (id) => before.get(id)!, draggedId);
    },
    applyLayout,
  };
}
