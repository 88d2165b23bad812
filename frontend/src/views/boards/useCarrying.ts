import { type MouseEvent, type PointerEvent, useEffect, useLayoutEffect, useRef } from "react";
import { type Spot, indexAt } from "./placement";
import type { Arrangement } from "./useArrangement";

interface Held {
  id: string;
  from: Spot;
  /** Pointer position and scroll offset at the start, then the current pointer position. */
  start: { x: number; y: number; scrolled: number };
  x: number;
  y: number;
  /** False while it can still be a click. */
  isCarried: boolean;
  /** The card is resized by its corner instead of moved. */
  isSized: boolean;
  /** Order of the cards while they make room for the dragged one. */
  order: readonly string[];
  /** Timer for touch: a finger that moves at once scrolls the board, one that rests first drags the card. */
  resting?: ReturnType<typeof setTimeout>;
}

interface Options {
  free: boolean;
  order: readonly string[];
  onOrder: (ids: readonly string[]) => void;
  onPut: (id: string, spot: Spot) => void;
}

/** Distance in pixels from the board's edges at which a dragged card scrolls it. */
const edge = 60;
const smallest = 90;

/** Lets the user drag cards by mouse, pen or touch. */
export function useCarrying(arrangement: Arrangement, { free, order, onOrder, onPut }: Options) {
  const { list, elementOf, spotOf } = arrangement;
  const hand = useRef<Held>(undefined);
  const wasCarried = useRef(false);
  const scroller = () => list.current!.parentElement!;

  const spotNow = ({ from, start, x, y, isSized }: Held): Spot => {
    const dx = x - start.x;
    const dy = y - start.y + scroller().scrollTop - start.scrolled;
    if (isSized) return { ...from, top: from.top - (from.pushed ?? 0), width: Math.max(smallest, from.width + dx) };
    return { ...from, left: from.left + dx, top: from.top + dy };
  };
  const makeRoom = (held: Held) => {
    const { left, top } = list.current!.getBoundingClientRect();
    const others = held.order.filter((id) => id !== held.id);
    const from = held.order.indexOf(held.id);
    const to = indexAt(held.order.map(spotOf), held.x - left, held.y - top) ?? from;
    if (Math.min(to, others.length) === from) return;
    held.order = others.toSpliced(to, 0, held.id);
    arrangement.tryOrder(held.order, held.id);
  };
  /**
   * Scrolls the board while a card is dragged near its edge. Ends half a page below the other cards, since the dragged
   * card itself extends the board.
   */
  const scrollAlong = (y: number) => {
    const { top, bottom, height } = scroller().getBoundingClientRect();
    const pull = Math.min(0, y - top - edge) + Math.max(0, y - bottom + edge);
    const end = list.current!.offsetHeight - height / 2;
    if (pull < 0 || scroller().scrollTop < end) scroller().scrollTop += pull / 4;
  };
  const draw = () => {
    const held = hand.current;
    const element = held?.isCarried && elementOf(held.id);
    if (!element) return;
    scrollAlong(held.y);
    const spot = spotNow(held);
    if (held.isSized) element.style.width = `${spot.width}px`;
    else element.style.transform = `translate(${spot.left - held.from.left}px, ${spot.top - held.from.top}px)`;
    if (!free) makeRoom(held);
    requestAnimationFrame(draw);
  };
  const carry = (held: Held) => {
    held.isCarried = true;
    wasCarried.current = true;
    elementOf(held.id)?.setAttribute("data-carried", "");
    requestAnimationFrame(draw);
  };

  const letGo = () => {
    const held = hand.current;
    hand.current = undefined;
    clearTimeout(held?.resting);
    if (!held?.isCarried) return undefined;
    const element = elementOf(held.id);
    if (!element) return undefined;
    element.style.transform = "";
    element.removeAttribute("data-carried");
    arrangement.settle();
    return held;
  };

  // Cards that are added or removed during a drag rearrange all others, so they have to make room again.
  useLayoutEffect(() => {
    const held = hand.current;
    const element = held?.isCarried && elementOf(held.id);
    if (!element) return;
    Object.assign(element.style, { left: `${held.from.left}px`, top: `${held.from.top}px` });
    if (free) return;
    const others = order.filter((id) => id !== held.id);
    const next = held.order.slice(held.order.indexOf(held.id) + 1).find((id) => others.includes(id));
    held.order = others.toSpliced(next ? others.indexOf(next) : others.length, 0, held.id);
    arrangement.tryOrder(held.order, held.id);
  });

  // A native listener, because React's passive ones can't prevent scrolling by touch.
  useEffect(() => {
    const stay = (event: TouchEvent) => hand.current?.isCarried && event.preventDefault();
    const element = list.current!;
    element.addEventListener("touchmove", stay, { passive: false });
    return () => element.removeEventListener("touchmove", stay);
  }, []);

  return {
    onPointerDown: ({ target, button, isPrimary, pointerType, clientX: x, clientY: y }: PointerEvent) => {
      wasCarried.current = false;
      const part = (target as HTMLElement).closest("[data-card], [data-corner]");
      const id = part?.parentElement!.dataset.id;
      if (!id || button !== 0 || !isPrimary) return;
      const start = { x, y, scrolled: scroller().scrollTop };
      const isSized = part.hasAttribute("data-corner");
      const held: Held = { id, from: spotOf(id), start, x, y, isCarried: false, isSized, order };
      if (pointerType === "touch") held.resting = setTimeout(() => carry(held), 350);
      hand.current = held;
    },
    onPointerMove: ({ clientX, clientY, pointerId }: PointerEvent) => {
      const held = hand.current;
      if (!held) return;
      held.x = clientX;
      held.y = clientY;
      if (held.isCarried || held.resting || Math.hypot(held.x - held.start.x, held.y - held.start.y) < 5) return;
      list.current!.setPointerCapture(pointerId);
      carry(held);
    },
    onPointerUp: () => {
      const held = hand.current;
      const spot = held && spotNow(held);
      if (!letGo()) return;
      if (free) onPut(held!.id, spot!);
      else if (held!.order !== order) onOrder(held!.order);
    },
    onPointerCancel: letGo,
    // Releasing a dragged card doesn't count as a click on it.
    onClickCapture: (event: MouseEvent) => {
      if (wasCarried.current) event.stopPropagation();
      wasCarried.current = false;
    },
  };
}
