import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { Place } from "../../bridge/boards";
import { type Spot, arrange, widthOf } from "./placement";

export interface Arrangement {
  /** Its children are the cards, each with its id as `data-id`. */
  list: RefObject<HTMLUListElement | null>;
  width: number;
  elementOf: (id: string) => HTMLElement | undefined;
  spotOf: (id: string) => Spot;
  /** Puts the cards in another order, as long as one is carried over them. */
  tryOrder: (ids: readonly string[], carried: string) => void;
  /** Puts each where it belongs. */
  settle: () => void;
}

/**
 * Gives each card its place on the page. That happens without React, because it takes the cards' heights, and because
 * all of them move while one is carried.
 */
export function useArrangement(
  ids: readonly string[],
  placeOf: (id: string) => Place | undefined,
  tiltOf: (id: string) => number,
  on: readonly unknown[],
): Arrangement {
  const list = useRef<HTMLUListElement>(null);
  const [width, setWidth] = useState(0);
  const spots = useRef(new Map<string, Spot>());
  const elements = () => [...(list.current!.children as Iterable<HTMLElement>)];

  const show = (order: readonly string[], heightOf: (id: string) => number, carried?: string) => {
    const next = arrange(
      order.map((id) => ({ height: heightOf(id), place: placeOf(id) })),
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
    list.current!.style.setProperty("--smaller", String(Math.min(1, Math.max(0.68, width / 1000))));
    for (const element of elements()) {
      const id = element.dataset.id!;
      const tilt = tiltOf(id);
      element.style.width = `${widthOf(placeOf(id), width)}px`;
      element.style.rotate = tilt ? `${tilt}deg` : "";
    }
    const heights = new Map(elements().map((element) => [element.dataset.id!, element.offsetHeight]));
    show(ids, (id) => heights.get(id)!);
  };
  useLayoutEffect(settle, [width, ...on]);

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
    elementOf: (id) => elements().find((element) => element.dataset.id === id),
    spotOf: (id) => spots.current.get(id)!,
    tryOrder: (order, carried) => {
      const before = spots.current;
      show(order, (id) => before.get(id)!.height, carried);
    },
    settle,
  };
}
