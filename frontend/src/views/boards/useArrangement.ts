import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { Place } from "../../bridge/boards";
import { type Spot, arrange, boardOf, widthOf } from "./placement";

export interface Arrangement {
  /** Its children are the cards, each with its id as `data-id`. */
  list: RefObject<HTMLUListElement | null>;
  width: number;
  /** Cards lie where the person has put them. In columns they stand where there is no room for that, too. */
  free: boolean;
  elementOf: (id: string) => HTMLElement | undefined;
  spotOf: (id: string) => Spot;
  /** Puts the cards in another order, as long as one is carried over them. */
  tryOrder: (ids: readonly string[], carried: string) => void;
  /** Puts each where it belongs. */
  settle: () => void;
}

/** A card would hold but a word a line in a narrower one. */
const leastBoard = 640;
/** In a smaller window the whole board is smaller. */
const sizeOn = (width: number) => Math.min(1, Math.max(0.68, width / 1000));

/**
 * Gives each card its place on the page. That happens without React, because it takes the cards' heights, and because
 * all of them move while one is carried.
 */
export function useArrangement(
  ids: readonly string[],
  isFree: boolean,
  placeOf: (id: string) => Place | undefined,
  tiltOf: (id: string) => number,
  on: readonly unknown[],
): Arrangement {
  const list = useRef<HTMLUListElement>(null);
  const [width, setWidth] = useState(0);
  const spots = useRef(new Map<string, Spot>());
  const elements = () => [...(list.current!.children as Iterable<HTMLElement>)];
  const free = isFree && width >= leastBoard;

  const show = (
    order: readonly string[],
    heightOf: (id: string) => { height: number; heightOn?: (boardWidth: number) => number },
    carried?: string,
  ) => {
    const next = arrange(
      order.map((id) => ({ ...heightOf(id), place: free ? placeOf(id) : undefined })),
      width,
    );
    spots.current = new Map(order.map((id, index) => [id, next[index]!]));
    for (const element of elements()) {
      const { left, top, width, height } = spots.current.get(element.dataset.id!)!;
      if (element.dataset.id === carried) continue;
      // A small card lies on a large one, so that none is ever hidden whole.
      const zIndex = String(Math.round(1e7 / (width * height + 1)));
      Object.assign(element.style, { left: `${left}px`, top: `${top}px`, zIndex });
    }
    list.current!.style.height = `${Math.max(0, ...next.map(({ top, height }) => top + height))}px`;
  };
  const settle = () => {
    if (!width) return;
    list.current!.dataset.measured = "";
    for (const element of elements()) {
      const id = element.dataset.id!;
      const tilt = free && tiltOf(id);
      element.style.width = `${widthOf(free ? placeOf(id) : undefined, width)}px`;
      element.style.rotate = tilt ? `${tilt}deg` : "";
    }
    const heightsOn = (boardWidthOf: (id: string) => number) => {
      for (const element of elements()) {
        const board = boardWidthOf(element.dataset.id!);
        element.style.setProperty("--smaller", String((sizeOn(board) * width) / board));
      }
      return new Map(elements().map((element) => [element.dataset.id!, element.offsetHeight]));
    };
    // Each as it was where the person put it: a layout for every width of a board would take seconds.
    const ownBoard = (id: string) => {
      const place = free ? placeOf(id) : undefined;
      return place ? Math.max(boardOf(place), width) : width;
    };
    const own = ids.some((id) => ownBoard(id) > width) ? heightsOn(ownBoard) : undefined;
    const heights = heightsOn(() => width);
    show(ids, (id) => {
      const height = heights.get(id)!;
      return { height, heightOn: (board) => (board > width ? own?.get(id) : undefined) ?? height };
    });
  };
  useLayoutEffect(settle, [width, isFree, ...on]);

  const latest = useRef(settle);
  latest.current = settle;
  useLayoutEffect(() => {
    const look = () => setWidth(list.current!.clientWidth);
    look();
    const watch = new ResizeObserver(look);
    watch.observe(list.current!);
    // Texts take other heights in the right font.
    if (document.fonts?.status === "loading") void document.fonts.ready.then(() => list.current && latest.current());
    return () => watch.disconnect();
  }, []);

  return {
    list,
    width,
    free,
    elementOf: (id) => elements().find((element) => element.dataset.id === id),
    spotOf: (id) => spots.current.get(id)!,
    tryOrder: (order, carried) => {
      const before = spots.current;
      show(order, (id) => before.get(id)!, carried);
    },
    settle,
  };
}
