import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { t } from "../../texts";
import type { Fallen } from "./adding";
import type { Card, Place } from "./boards";
import { CardOnBoard } from "./Card";
import { type Spot, arrange, isOn, nextTo, placeAt, widthOf } from "./placement";
import css from "./boards.module.css";

export type Moved = { id: string } & Place;
/** Among which cards a point of the window is. */
export type Where = (x: number, y: number) => Fallen;

interface Props {
  cards: readonly Card[];
  /** Cards lie where the person has put them. */
  free: boolean;
  /** What is on its way to the board, each before the card with that id or behind all. */
  coming: readonly { id: string; before?: string; element: ReactNode }[];
  where: RefObject<Where | undefined>;
  onOpen: (id: string) => void;
  onReorder: (ids: string[]) => void;
  onPlace: (moved: Moved[]) => void;
}

const placeOf = ({ x, y, w, rot = 0 }: Card): Place | undefined =>
  x === undefined || y === undefined || w === undefined ? undefined : { x, y, w, rot };

/** The first move by hand tilts a card a little, each by its own angle. */
const tiltOf = ({ id, kind, rot }: Card) => rot ?? (kind === "image" ? ((parseInt(id.slice(-2), 16) || 0) % 5) - 2 : 0);

const steps: Record<string, [number, number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

interface Hand {
  id: string;
  /** Where the pointer and the page stood when it was pressed. */
  x: number;
  y: number;
  scrolled: number;
  /** Where they are now. */
  clientX: number;
  clientY: number;
  from: Spot;
  moves: boolean;
  /** The order of the cards while one of them is carried over the others. */
  order: string[];
  wait?: ReturnType<typeof setTimeout>;
}

const edge = 60;

/** The cards of a board, each in its place. They are moved by mouse, pen or finger, or with Alt and the arrow keys. */
export function Cards({ cards, free, coming, where, onOpen, onReorder, onPlace }: Props) {
  const list = useRef<HTMLUListElement>(null);
  const [width, setWidth] = useState(0);
  const [reachable, setReachable] = useState("");
  const spots = useRef(new Map<string, Spot>());
  const hand = useRef<Hand>(undefined);
  const isHeld = useRef(false);
  const refocus = useRef<string>(undefined);

  const ids = [
    ...cards.flatMap(({ id }) => [...coming.filter(({ before }) => before === id).map(({ id }) => id), id]),
    ...coming.filter(({ before }) => !cards.some(({ id }) => id === before)).map(({ id }) => id),
  ];
  const byId = new Map(cards.map((card) => [card.id, card]));
  const placed = (id: string) => {
    const card = byId.get(id);
    return free && card ? placeOf(card) : undefined;
  };
  const elementOf = (id: string) => list.current!.querySelector<HTMLElement>(`:scope > [data-id="${CSS.escape(id)}"]`);

  const show = (order: readonly string[], heights: ReadonlyMap<string, number>) => {
    const next = arrange(
      order.map((id) => ({ height: heights.get(id) ?? 0, place: placed(id) })),
      width,
    );
    spots.current = new Map(order.map((id, index) => [id, next[index]!]));
    for (const element of list.current!.children as Iterable<HTMLElement>) {
      const spot = spots.current.get(element.dataset.id!);
      if (!spot || (hand.current?.moves && element.dataset.id === hand.current.id)) continue;
      element.style.left = `${spot.left}px`;
      element.style.top = `${spot.top}px`;
    }
    list.current!.style.height = `${Math.max(0, ...next.map(({ top, height }) => top + height))}px`;
  };

  const measure = () => {
    if (!width || hand.current?.moves) return;
    const elements = [...(list.current!.children as Iterable<HTMLElement>)];
    for (const element of elements) {
      const place = placed(element.dataset.id!);
      element.style.width = `${widthOf(place, width)}px`;
      element.style.rotate = place?.rot ? `${place.rot}deg` : "";
    }
    show(ids, new Map(elements.map((element) => [element.dataset.id!, element.offsetHeight])));
    if (refocus.current) elementOf(refocus.current)?.querySelector("button")?.focus();
    refocus.current = undefined;
  };
  useLayoutEffect(measure, [width, free, cards, coming]);
  const measureAgain = useRef(measure);
  measureAgain.current = measure;
  useLayoutEffect(() => {
    const look = () => setWidth(list.current!.clientWidth);
    look();
    const watch = new ResizeObserver(look);
    watch.observe(list.current!);
    // Texts take other heights in the right font.
    void document.fonts?.ready.then(() => list.current && measureAgain.current());
    return () => watch.disconnect();
  }, []);

  /** Cards that still stand in columns get the places where they stand, so that moving one moves no other. */
  const putDown = (id: string, spot: Spot) => {
    const others = cards.flatMap((card) => {
      const place = card.id !== id && !placeOf(card) && placeAt(spots.current.get(card.id)!, width);
      return place ? [{ id: card.id, ...place }] : [];
    });
    const place = placeAt(spot, width, tiltOf(byId.get(id)!));
    if (place) onPlace([...others, { id, ...place }]);
  };

  where.current = (clientX, clientY) => {
    const { left, top } = list.current!.getBoundingClientRect();
    const [x, y] = [clientX - left, clientY - top];
    const own = widthOf(undefined, width);
    if (free) return { place: placeAt({ left: x - own / 2, top: y - own / 3, width: own, height: 0 }, width) };
    return { before: cards.find(({ id }) => isOn(spots.current.get(id)!, x, y))?.id };
  };

  // By pointer

  const carry = () => {
    const held = hand.current;
    if (!held?.moves) return;
    const scroller = list.current!.parentElement!;
    const { top, bottom } = scroller.getBoundingClientRect();
    const pull = Math.min(0, held.clientY - top - edge) + Math.max(0, held.clientY - bottom + edge);
    scroller.scrollTop += pull / 4;
    const dx = held.clientX - held.x;
    const dy = held.clientY - held.y + scroller.scrollTop - held.scrolled;
    elementOf(held.id)!.style.transform = `translate(${dx}px, ${dy}px)`;
    if (!free) makeRoom(held);
    requestAnimationFrame(carry);
  };

  const makeRoom = (held: Hand) => {
    const { left, top } = list.current!.getBoundingClientRect();
    const [x, y] = [held.clientX - left, held.clientY - top];
    const over = held.order.find((id) => isOn(spots.current.get(id)!, x, y));
    if (!over || over === held.id || !byId.has(over)) return;
    const to = held.order.indexOf(over);
    const heights = new Map([...spots.current].map(([id, { height }]) => [id, height]));
    held.order = held.order.filter((id) => id !== held.id);
    held.order.splice(to, 0, held.id);
    show(held.order, heights);
  };

  const take = (held: Hand) => {
    held.moves = true;
    isHeld.current = true;
    elementOf(held.id)!.dataset.moving = "";
    requestAnimationFrame(carry);
  };

  const press = (event: PointerEvent<HTMLUListElement>) => {
    const target = event.target as HTMLElement;
    const id = target.closest<HTMLElement>("[data-card]")?.parentElement!.dataset.id;
    isHeld.current = false;
    if (!id || event.button !== 0 || !event.isPrimary) return;
    const { clientX, clientY, pointerType } = event;
    const held: Hand = {
      ...{ id, x: clientX, y: clientY, clientX, clientY, moves: false, order: ids },
      scrolled: list.current!.parentElement!.scrollTop,
      from: spots.current.get(id)!,
    };
    hand.current = held;
    // A finger that moves at once scrolls the board.
    if (pointerType === "touch") held.wait = setTimeout(() => take(held), 350);
  };
  const follow = (event: PointerEvent<HTMLUListElement>) => {
    const held = hand.current;
    if (!held) return;
    held.clientX = event.clientX;
    held.clientY = event.clientY;
    if (held.moves || held.wait || Math.hypot(held.clientX - held.x, held.clientY - held.y) < 5) return;
    list.current!.setPointerCapture(event.pointerId);
    take(held);
  };
  const release = (isGivenUp: boolean) => () => {
    const held = hand.current;
    hand.current = undefined;
    clearTimeout(held?.wait);
    if (!held?.moves) return;
    const element = elementOf(held.id)!;
    const dy = held.clientY - held.y + list.current!.parentElement!.scrollTop - held.scrolled;
    const spot = { ...held.from, left: held.from.left + held.clientX - held.x, top: held.from.top + dy };
    element.style.transform = "";
    delete element.dataset.moving;
    if (isGivenUp) return measure();
    if (free) return putDown(held.id, spot);
    measure();
    if (held.order.join() !== ids.join()) onReorder(held.order.filter((id) => byId.has(id)));
  };
  // A finger that carries a card doesn't scroll; only a listener of the page's own may say so.
  useLayoutEffect(() => {
    const stay = (event: TouchEvent) => hand.current?.moves && event.preventDefault();
    const element = list.current!;
    element.addEventListener("touchmove", stay, { passive: false });
    return () => element.removeEventListener("touchmove", stay);
  }, []);

  // By keys

  const steer = (event: KeyboardEvent<HTMLUListElement>) => {
    const step = steps[event.key];
    const card = (event.target as HTMLElement).closest<HTMLElement>("[data-card]");
    const id = card?.parentElement!.dataset.id;
    if (!step || !id) return;
    event.preventDefault();
    const order = cards.map((card) => card.id);
    const to = nextTo(
      order.map((id) => spots.current.get(id)!),
      order.indexOf(id),
      event.key,
    );
    if (!event.altKey) {
      if (to >= 0) elementOf(order[to]!)!.querySelector("button")!.focus();
      return;
    }
    if (free) {
      const spot = spots.current.get(id)!;
      const by = width / 50;
      return putDown(id, { ...spot, left: spot.left + step[0] * by, top: Math.max(0, spot.top + step[1] * by) });
    }
    if (to < 0) return;
    refocus.current = id;
    const rest = order.filter((one) => one !== id);
    rest.splice(to, 0, id);
    onReorder(rest);
  };

  const stop = byId.has(reachable) ? reachable : cards[0]?.id;
  const onItsWay = new Map(coming.map(({ id, element }) => [id, element]));
  return (
    <ul
      ref={list}
      role="list"
      aria-label={t("Cards", "Karty")}
      className={css.cards}
      onPointerDown={press}
      onPointerMove={follow}
      onPointerUp={release(false)}
      onPointerCancel={release(true)}
      onClickCapture={(event) => {
        if (!isHeld.current) return;
        isHeld.current = false;
        event.stopPropagation();
      }}
      onKeyDown={steer}
      onFocus={({ target }) => {
        const id = target.closest<HTMLElement>("[data-id]")?.dataset.id;
        if (id) setReachable(id);
      }}
    >
      {ids.map((id) => {
        const card = byId.get(id);
        if (!card)
          return <li key={id} data-id={id} className={css.card} data-kind="coming" children={onItsWay.get(id)} />;
        return <CardOnBoard key={id} card={card} reachable={id === stop} onOpen={onOpen} />;
      })}
    </ul>
  );
}
