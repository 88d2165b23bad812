import { useCallback, useEffect, useMemo, useRef } from "react";
import { type Board, type Card, boardAction, useBoard, whenBoardsReloaded } from "../../bridge/boards";
import { useStore } from "../../bridge/store";
import { EmptyState } from "../../components/EmptyState";
import { Page, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { report } from "../../components/Toast";
import { t } from "../../texts";
import { AddMenu } from "./AddMenu";
import { AskAgent } from "./AskAgent";
import { pendingItems, newestCard } from "./addToBoard";
import { CardDialog } from "./CardDialog";
import { type MovedCard, type FindDropPosition, Cards } from "./Cards";
import { PendingCard } from "./PendingCard";
import { BoardHeader } from "./BoardHeader";
import { openBoard } from "./navigation";
import { removeCard, removedCards } from "./removedCards";
import { boardDropTarget, useBoardDrop } from "./useBoardDrop";
import css from "./boards.module.css";

/**
 * Saves moved cards 300 ms after the last change, since a held key moves a card many times. Until then, `moved`
 * overrides their stored places.
 */
function useSavedLayout(board: string) {
  const moved = useRef(new Map<string, MovedCard>()).current;
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const saveMoved = useCallback(async () => {
    clearTimeout(timer.current);
    const items = [...moved.values()];
    if (items.length === 0) return;
    await boardAction("layout", { boardId: board, items }).then(whenBoardsReloaded, report);
    for (const item of items) if (moved.get(item.id) === item) moved.delete(item.id);
  }, [board]);
  useEffect(() => {
    window.addEventListener("beforeunload", saveMoved);
    return () => {
      window.removeEventListener("beforeunload", saveMoved);
      void saveMoved();
    };
  }, [saveMoved]);
  const saveLater = (cards: MovedCard[]) => {
    for (const card of cards) moved.set(card.id, card);
    clearTimeout(timer.current);
    timer.current = setTimeout(saveMoved, 300);
  };
  return { moved, saveLater };
}

function OpenBoard({ board, set, openedCard }: { board: Board; set: (board: Board) => void; openedCard?: string }) {
  const { id } = board;
  const removedIds = useStore(removedCards, (all) => all.filter((one) => one.board === id).map(({ card }) => card));
  const pending = useStore(pendingItems, (all) => all.filter((one) => one.board === id));
  const { moved, saveLater } = useSavedLayout(id);
  const cards = useMemo(
    () =>
      board.cards
        .filter(({ id }) => !removedIds.includes(id) && !pending.some(({ card }) => card === id))
        .map((card) => (moved.has(card.id) ? { ...card, ...moved.get(card.id) } : card)),
    [board.cards, removedIds, pending],
  );
  const pendingCards = useMemo(
    () => pending.map((one) => ({ ...one, element: <PendingCard pending={one} /> })),
    [pending],
  );
  const findDropPosition = useRef<FindDropPosition>(undefined);
  useBoardDrop({ id, positionAt: (x, y) => findDropPosition.current?.(x, y) ?? {} });

  const change = (change: (cards: Card[]) => Card[]) => set({ ...board, cards: change(board.cards) });
  const reorder = (shown: string[]) => {
    const ids = [...shown];
    // Cards whose removal can still be undone keep their place after the preceding card.
    board.cards.forEach(({ id }, at) => {
      if (!shown.includes(id)) ids.splice(at && ids.indexOf(board.cards[at - 1]!.id) + 1, 0, id);
    });
    const rank = new Map(ids.map((id, index) => [id, index]));
    change((all) =>
      all.toSorted((left, right) => (rank.get(left.id) ?? ids.length) - (rank.get(right.id) ?? ids.length)),
    );
    void boardAction("reorder", { boardId: id, ids }).catch(report);
  };
  const moveCards = (cards: MovedCard[]) => {
    saveLater(cards);
    change((all) => [...all]);
  };
  const open = useCallback((card: string) => openBoard(id, card), [id]);
  useEffect(() => {
    if (openedCard !== "newest") return;
    newestCard.set(cards.at(-1)?.id ?? "");
    openBoard(id);
  }, [openedCard]);
  const isEmpty = cards.length === 0 && pendingCards.length === 0;
  return (
    <section className={css.board} aria-label={board.name} {...boardDropTarget(id)}>
      <BoardHeader board={board} count={cards.length} isEmpty={isEmpty} />
      {isEmpty ? (
        <EmptyState
          title={t("Drop something here", "Pusťte sem cokoli")}
          action={
            <>
              <AddMenu board={board} />
              <AskAgent board={board} />
            </>
          }
        >
          {t(
            "Pictures, links and texts, from a folder or straight from a web page. Ctrl+V works too.",
            "Obrázky, odkazy i texty, ze složky nebo rovnou z webové stránky. Funguje i Ctrl+V.",
          )}
        </EmptyState>
      ) : (
        <div className={css.scroller}>
          <Cards
            board={id}
            cards={cards}
            isFree={board.view === "collage"}
            pendingCards={pendingCards}
            findDropPosition={findDropPosition}
            onOpen={open}
            onRemove={(card) => removeCard(id, card)}
            onReorder={reorder}
            onPlace={moveCards}
          />
        </div>
      )}
      {openedCard && openedCard !== "newest" && <CardDialog board={board} cards={cards} id={openedCard} />}
    </section>
  );
}

export function BoardPage({ id, openedCard }: { id: string; openedCard?: string }) {
  const { value: board, problem, reload, set } = useBoard(id);
  if (board) return <OpenBoard board={board} set={set} openedCard={openedCard} />;
  if (problem !== undefined)
    return (
      <Page title={t("Boards", "Nástěnky")}>
        <Problem problem={problem} onRetry={reload} />
      </Page>
    );
  return <BusyIndicator label={t("Opening the board…", "Otevírá se nástěnka…")} />;
}
