import { useCallback, useEffect, useMemo, useRef } from "react";
import { type Board, type Card, act, useBoard, whenShown } from "../../bridge/boards";
import { useStore } from "../../bridge/store";
import { Empty } from "../../parts/Empty";
import { Page, Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { report } from "../../parts/Toast";
import { t } from "../../texts";
import { Add } from "./Add";
import { AskAgent } from "./AskAgent";
import { coming, newest } from "./adding";
import { CardDialog } from "./CardDialog";
import { type Moved, type Where, Cards } from "./Cards";
import { ComingCard } from "./ComingCard";
import { Head } from "./Head";
import { openBoard } from "./places";
import { removeCard, removed } from "./removing";
import { asBoard, useThrowing } from "./useThrowing";
import css from "./boards.module.css";

/**
 * Saves moved cards 300 ms after the last change, since a held key moves a card many times. Until then, `moved`
 * overrides their stored places.
 */
function useLayout(board: string) {
  const moved = useRef(new Map<string, Moved>()).current;
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const send = useCallback(async () => {
    clearTimeout(timer.current);
    const items = [...moved.values()];
    if (items.length === 0) return;
    await act("layout", { boardId: board, items }).then(whenShown, report);
    for (const item of items) if (moved.get(item.id) === item) moved.delete(item.id);
  }, [board]);
  useEffect(() => {
    window.addEventListener("beforeunload", send);
    return () => {
      window.removeEventListener("beforeunload", send);
      void send();
    };
  }, [send]);
  const tell = (cards: Moved[]) => {
    for (const card of cards) moved.set(card.id, card);
    clearTimeout(timer.current);
    timer.current = setTimeout(send, 300);
  };
  return { moved, tell };
}

function OpenBoard({ board, set, opened }: { board: Board; set: (board: Board) => void; opened?: string }) {
  const { id } = board;
  const gone = useStore(removed, (all) => all.filter((one) => one.board === id).map(({ card }) => card));
  const onTheWay = useStore(coming, (all) => all.filter((one) => one.board === id));
  const { moved, tell } = useLayout(id);
  const cards = useMemo(
    () =>
      board.cards
        .filter(({ id }) => !gone.includes(id) && !onTheWay.some(({ card }) => card === id))
        .map((card) => (moved.has(card.id) ? { ...card, ...moved.get(card.id) } : card)),
    [board.cards, gone, onTheWay],
  );
  const arriving = useMemo(() => onTheWay.map((one) => ({ ...one, element: <ComingCard coming={one} /> })), [onTheWay]);
  const where = useRef<Where>(undefined);
  useThrowing({ id, placeOf: (x, y) => where.current?.(x, y) ?? {} });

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
    void act("reorder", { boardId: id, ids }).catch(report);
  };
  const place = (cards: Moved[]) => {
    tell(cards);
    change((all) => [...all]);
  };
  const open = useCallback((card: string) => openBoard(id, card), [id]);
  useEffect(() => {
    if (opened !== "newest") return;
    newest.set(cards.at(-1)?.id ?? "");
    openBoard(id);
  }, [opened]);
  const isEmpty = cards.length === 0 && arriving.length === 0;
  return (
    <section className={css.board} aria-label={board.name} {...asBoard(id)}>
      <Head board={board} count={cards.length} isEmpty={isEmpty} />
      {isEmpty ? (
        <Empty
          title={t("Drop something here", "Pusťte sem cokoli")}
          action={
            <>
              <Add board={board} />
              <AskAgent board={board} />
            </>
          }
        >
          {t(
            "Pictures, links and texts, from a folder or straight from a web page. Ctrl+V works too.",
            "Obrázky, odkazy i texty, ze složky nebo rovnou z webové stránky. Funguje i Ctrl+V.",
          )}
        </Empty>
      ) : (
        <div className={css.scroller}>
          <Cards
            board={id}
            cards={cards}
            isFree={board.view === "collage"}
            coming={arriving}
            where={where}
            onOpen={open}
            onRemove={(card) => removeCard(id, card)}
            onReorder={reorder}
            onPlace={place}
          />
        </div>
      )}
      {opened && opened !== "newest" && <CardDialog board={board} cards={cards} id={opened} />}
    </section>
  );
}

export function BoardPage({ id, opened }: { id: string; opened?: string }) {
  const { value: board, problem, reload, set } = useBoard(id);
  if (board) return <OpenBoard board={board} set={set} opened={opened} />;
  if (problem !== undefined)
    return (
      <Page title={t("Boards", "Nástěnky")}>
        <Problem problem={problem} onRetry={reload} />
      </Page>
    );
  return <Working label={t("Opening the board…", "Otevírá se nástěnka…")} />;
}
