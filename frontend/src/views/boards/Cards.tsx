import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { Card, CardPosition } from "../../bridge/boards";
import { useStore } from "../../bridge/store";
import { t } from "../../texts";
import { type DropPosition, newestCard } from "./addToBoard";
import { CardOnBoard } from "./Card";
import { type Spot, dropIndexAt, findNeighbor, toPosition, widthOf } from "./placement";
import { useArrangement } from "./useArrangement";
import { useCardDrag } from "./useCardDrag";
import css from "./boards.module.css";

export type MovedCard = { id: string } & CardPosition;
/** Converts window coordinates to a position among the cards. */
export type FindDropPosition = (x: number, y: number) => DropPosition;

interface Props {
  board: string;
  cards: readonly Card[];
  /** Shows the cards where the user has placed them, if the board is wide enough. */
  isFree: boolean;
  /** Placeholders of cards that are being added. */
  pendingCards: readonly (DropPosition & { id: string; element: ReactNode })[];
  findDropPosition: RefObject<FindDropPosition | undefined>;
  onOpen: (id: string) => void;
  onRemove: (id: string) => void;
  onReorder: (ids: string[]) => void;
  onPlace: (moved: MovedCard[]) => void;
}

const positionOf = ({ x, y, w, rot = 0, boardWidth }: Card): CardPosition | undefined =>
  x === undefined || y === undefined || w === undefined ? undefined : { x, y, w, rot, boardWidth };

/** Returns the card's rotation in degrees. Pictures have a slight one by default, derived from their id. */
const tiltOf = ({ id, kind, rot }: Card) => rot ?? (kind === "image" ? ((parseInt(id.slice(-2), 16) || 0) % 5) - 2 : 0);

/** Change per press of Alt and the key, as a fraction of the board's width. */
const steps: Record<string, Partial<Spot>> = {
  ArrowLeft: { left: -0.02 },
  ArrowRight: { left: 0.02 },
  ArrowUp: { top: -0.02 },
  ArrowDown: { top: 0.02 },
  "+": { width: 0.02 },
  "-": { width: -0.02 },
};

/** The cards of a board. They are moved by dragging, or with Alt and the arrow keys. */
export function Cards({
  board,
  cards,
  isFree,
  pendingCards,
  findDropPosition,
  onOpen,
  onRemove,
  onReorder,
  onPlace,
}: Props) {
  const [reachable, setReachable] = useState("");
  const byId = new Map(cards.map((card) => [card.id, card]));
  const pendingBefore = (id?: string) =>
    pendingCards.filter(({ before }) => (before && byId.has(before) ? before : undefined) === id).map(({ id }) => id);
  const ids = [...cards.flatMap(({ id }) => [...pendingBefore(id), id]), ...pendingBefore()];

  const pendingById = new Map(pendingCards.map((one) => [one.id, one]));
  const findPosition = (id: string) => {
    const card = byId.get(id);
    return card ? positionOf(card) : pendingById.get(id)?.position;
  };
  const arrangement = useArrangement(ids, isFree, findPosition, (id) => (byId.has(id) ? tiltOf(byId.get(id)!) : 0), [
    cards,
    pendingCards,
  ]);
  const { list, width, free, elementOf, spotOf } = arrangement;

  const reorder = (order: readonly string[]) => onReorder(order.filter((id) => byId.has(id)));
  /** Places a card. Cards that are still in columns get their current position, so that moving one moves no other. */
  const moveCard = (id: string, spot: Spot) => {
    const positions = cards.flatMap((card) => {
      if (card.id !== id && positionOf(card)) return [];
      const position = toPosition(card.id === id ? spot : spotOf(card.id), width, tiltOf(card));
      return position ? [{ id: card.id, ...position }] : [];
    });
    onPlace(positions);
  };
  const dragHandlers = useCardDrag(arrangement, { free, order: ids, onOrder: reorder, onMove: moveCard });

  findDropPosition.current = (clientX, clientY) => {
    const { left, top } = list.current!.getBoundingClientRect();
    const [x, y] = [clientX - left, clientY - top];
    const own = widthOf(undefined, width);
    if (free) return { position: toPosition({ left: x - own / 2, top: y - own / 3, width: own, height: 0 }, width) };
    const at = dropIndexAt(
      cards.map(({ id }) => spotOf(id)),
      x,
      y,
    );
    return { before: at === undefined ? undefined : cards[at]?.id };
  };

  const added = useStore(newestCard);
  const revealed = useRef(added);
  useEffect(() => {
    const element = added !== revealed.current && elementOf(added);
    if (!element) return;
    element.scrollIntoView({ block: "nearest" });
    revealed.current = added;
  });

  // Restores the focus, which the browser takes from a card that is removed or moves within the list.
  const moved = useRef<string>(undefined);
  useLayoutEffect(() => {
    if (moved.current) elementOf(moved.current)?.querySelector("button")?.focus();
    moved.current = undefined;
  });

  const handleKeys = (event: KeyboardEvent<HTMLUListElement>) => {
    const step = steps[event.key];
    const id = (event.target as HTMLElement).closest("[data-card]")?.parentElement!.dataset.id;
    const order = cards.map((card) => card.id);
    const at = id ? order.indexOf(id) : -1;
    if (!id || at < 0) return;
    if (event.key === "Delete") {
      moved.current = order[at + 1] ?? order[at - 1];
      return onRemove(id);
    }
    if (!step) return;
    if (event.altKey && free) {
      event.preventDefault();
      const { left, top, width: own, height, pushed = 0 } = spotOf(id);
      const by = (name: keyof Spot) => (step[name] ?? 0) * width;
      return moveCard(id, { left: left + by("left"), top: top - pushed + by("top"), width: own + by("width"), height });
    }
    if (!event.key.startsWith("Arrow")) return;
    event.preventDefault();
    const next = order[findNeighbor(order.map(spotOf), at, event.key)];
    if (!next) return;
    if (!event.altKey) return elementOf(next)?.querySelector("button")?.focus();
    moved.current = id;
    const others = order.filter((one) => one !== id);
    onReorder(others.toSpliced(order.indexOf(next), 0, id));
  };

  const tabStop = byId.has(reachable) ? reachable : cards[0]?.id;
  return (
    <ul
      ref={list}
      role="list"
      aria-label={t("Cards", "Karty")}
      className={css.cards}
      data-free={free || undefined}
      {...dragHandlers}
      // The first movement of a fast drag can already end outside of the list.
      onPointerLeave={dragHandlers.onPointerMove}
      onKeyDown={handleKeys}
      onFocus={({ target }) => {
        const id = target.closest<HTMLElement>("[data-id]")?.dataset.id;
        if (id) setReachable(id);
      }}
    >
      {ids.map((id) => {
        const card = byId.get(id);
        if (card)
          return (
            <CardOnBoard key={id} board={board} card={card} free={free} reachable={id === tabStop} onOpen={onOpen} />
          );
        return (
          <li key={id} data-id={id} data-kind="coming" className={css.card}>
            {pendingById.get(id)?.element}
          </li>
        );
      })}
    </ul>
  );
}
