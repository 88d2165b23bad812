import { useCallback, useEffect, useMemo, useRef } from "react";
import { type Board, type Card, act, useBoard } from "../../bridge/boards";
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

/** Keys that are held move a card many times; its place is told once it rests. */
function useLayout(board: string) {
  const waiting = useRef(new Map<string, Moved>());
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const send = useCallback(() => {
    clearTimeout(timer.current);
    const items = [...waiting.current.values()];
    waiting.current.clear();
    if (items.length > 0) void act("layout", { boardId: board, items }).catch(report);
  }, [board]);
  useEffect(() => {
    window.addEventListener("beforeunload", send);
    return () => {
      window.removeEventListener("beforeunload", send);
      send();
    };
  }, [send]);
  return (moved: Moved[]) => {
    for (const one of moved) waiting.current.set(one.id, one);
    clearTimeout(timer.current);
    timer.current = setTimeout(send, 300);
  };
}

function OpenBoard({ board, set, opened }: { board: Board; set: (board: Board) => void; opened?: string }) {
  const { id } = board;
  const gone = useStore(removed, (all) => all.filter((one) => one.board === id).map(({ card }) => card));
  const onTheWay = useStore(coming, (all) => all.filter((one) => one.board === id));
  const cards = useMemo(
    () => board.cards.filter(({ id }) => !gone.includes(id) && !onTheWay.some(({ card }) => card === id)),
    [board.cards, gone, onTheWay],
  );
  const arriving = useMemo(() => onTheWay.map((one) => ({ ...one, element: <ComingCard coming={one} /> })), [onTheWay]);
  const where = useRef<Where>(undefined);
  const tell = useLayout(id);
  useThrowing({ id, placeOf: (x, y) => where.current?.(x, y) ?? {} });

  const change = (change: (cards: Card[]) => Card[]) => set({ ...board, cards: change(board.cards) });
  const reorder = (ids: string[]) => {
    const rank = new Map(ids.map((id, index) => [id, index]));
    change((all) =>
      all.toSorted((left, right) => (rank.get(left.id) ?? ids.length) - (rank.get(right.id) ?? ids.length)),
    );
    void act("reorder", { boardId: id, ids }).catch(report);
  };
  const place = (moved: Moved[]) => {
    const places = new Map(moved.map((one) => [one.id, one]));
    change((all) => all.map((card) => (places.has(card.id) ? { ...card, ...places.get(card.id) } : card)));
    tell(moved);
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
            cards={cards}
            free={board.view === "collage"}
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
