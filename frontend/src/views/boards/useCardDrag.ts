import { type MouseEvent, type PointerEvent, useEffect, useLayoutEffect, useRef } from "react";
import { type Spot, dropIndexAt } from "./placement";
import type { Arrangement } from "./useArrangement";

interface CardDrag {
  id: string;
  from: Spot;
  /** Pointer position and scroll offset at the start, then the current pointer position. */
  start: { x: number; y: number; scrolled: number };
  x: number;
  y: number;
  /** False while it can still be a click. */
  isDragging: boolean;
  /** The card is resized by its corner instead of moved. */
  isResizing: boolean;
  /** Order of the cards while they make room for the dragged one. */
  order: readonly string[];
  /** Timer for touch: a finger that moves at once scrolls the board, one that rests first drags the card. */
  touchTimer?: ReturnType<typeof setTimeout>;
}

interface Options {
  free: boolean;
  order: readonly string[];
  onOrder: (ids: readonly string[]) => void;
  onMove: (id: string, spot: Spot) => void;
}

/** Distance in pixels from the board's edges at which a dragged card scrolls it. */
const edge = 60;
const minCardWidth = 90;

/** Lets the user drag cards by mouse, pen or touch. */
export function useCardDrag(arrangement: Arrangement, { free, order, onOrder, onMove }: Options) {
  const { list, elementOf, spotOf } = arrangement;
  const currentDrag = useRef<CardDrag>(undefined);
  const wasDragged = useRef(false);
  const scroller = () => list.current!.parentElement!;

  const currentSpot = ({ from, start, x, y, isResizing }: CardDrag): Spot => {
    const dx = x - start.x;
    const dy = y - start.y + scroller().scrollTop - start.scrolled;
    if (isResizing)
      return { ...from, top: from.top - (from.pushed ?? 0), width: Math.max(minCardWidth, from.width + dx) };
    return { ...from, left: from.left + dx, top: from.top + dy };
  };
  const makeRoom = (drag: CardDrag) => {
    const { left, top } = list.current!.getBoundingClientRect();
    const others = drag.order.filter((id) => id !== drag.id);
    const from = drag.order.indexOf(drag.id);
    const to = dropIndexAt(drag.order.map(spotOf), drag.x - left, drag.y - top) ?? from;
    if (Math.min(to, others.length) === from) return;
    drag.order = others.toSpliced(to, 0, drag.id);
    arrangement.previewOrder(drag.order, drag.id);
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
  const updateDrag = () => {
    const drag = currentDrag.current;
    const element = drag?.isDragging && elementOf(drag.id);
    if (!element) return;
    scrollAlong(drag.y);
    const spot = currentSpot(drag);
    if (drag.isResizing) element.style.width = `${spot.width}px`;
    else element.style.transform = `translate(${spot.left - drag.from.left}px, ${spot.top - drag.from.top}px)`;
    if (!free) makeRoom(drag);
    requestAnimationFrame(updateDrag);
  };
  const beginDrag = (drag: CardDrag) => {
    drag.isDragging = true;
    wasDragged.current = true;
    elementOf(drag.id)?.setAttribute("data-carried", "");
    requestAnimationFrame(updateDrag);
  };

  const endDrag = () => {
    const drag = currentDrag.current;
    currentDrag.current = undefined;
    clearTimeout(drag?.touchTimer);
    if (!drag?.isDragging) return undefined;
    const element = elementOf(drag.id);
    if (!element) return undefined;
    element.style.transform = "";
    element.removeAttribute("data-carried");
    arrangement.applyLayout();
    return drag;
  };

  // Cards that are added or removed during a drag rearrange all others, so they have to make room again.
  useLayoutEffect(() => {
    const drag = currentDrag.current;
    const element = drag?.isDragging && elementOf(drag.id);
    if (!element) return;
    Object.assign(element.style, { left: `${drag.from.left}px`, top: `${drag.from.top}px` });
    if (free) return;
    const others = order.filter((id) => id !== drag.id);
    const next = drag.order.slice(drag.order.indexOf(drag.id) + 1).find((id) => others.includes(id));
    drag.order = others.toSpliced(next ? others.indexOf(next) : others.length, 0, drag.id);
    arrangement.previewOrder(drag.order, drag.id);
  });

  // A native listener, because React's passive ones can't prevent scrolling by touch.
  useEffect(() => {
    const preventScroll = (event: TouchEvent) => currentDrag.current?.isDragging && event.preventDefault();
    const element = list.current!;
    element.addEventListener("touchmove", preventScroll, { passive: false });
    return () => element.removeEventListener("touchmove", preventScroll);
  }, []);

  return {
    onPointerDown: ({ target, button, isPrimary, pointerType, clientX: x, clientY: y }: PointerEvent) => {
      wasDragged.current = false;
      const part = (target as HTMLElement).closest("[data-card], [data-corner]");
      const id = part?.parentElement!.dataset.id;
      if (!id || button !== 0 || !isPrimary) return;
      const start = { x, y, scrolled: scroller().scrollTop };
      const isResizing = part.hasAttribute("data-corner");
      const drag: CardDrag = { id, from: spotOf(id), start, x, y, isDragging: false, isResizing, order };
      if (pointerType === "touch") drag.touchTimer = setTimeout(() => beginDrag(drag), 350);
      currentDrag.current = drag;
    },
    onPointerMove: ({ clientX, clientY, pointerId, buttons }: PointerEvent) => {
      const drag = currentDrag.current;
      if (!drag) return;
      if (buttons === 0) return void endDrag(); // the button was released outside of the list
      drag.x = clientX;
      drag.y = clientY;
      if (drag.isDragging || drag.touchTimer || Math.hypot(drag.x - drag.start.x, drag.y - drag.start.y) < 5) return;
      list.current!.setPointerCapture(pointerId);
      beginDrag(drag);
    },
    onPointerUp: () => {
      const drag = currentDrag.current;
      const spot = drag && currentSpot(drag);
      if (!endDrag()) return;
      if (free) onMove(drag!.id, spot!);
      else if (drag!.order !== order) onOrder(drag!.order);
    },
    onPointerCancel: endDrag,
    // Releasing a dragged card doesn't count as a click on it.
    onClickCapture: (event: MouseEvent) => {
      if (wasDragged.current) event.stopPropagation();
      wasDragged.current = false;
    },
  };
}
