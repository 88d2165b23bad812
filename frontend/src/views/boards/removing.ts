import { act } from "../../bridge/boards";
import { dropUnsaved } from "../../bridge/drafts";
import { createStore } from "../../bridge/store";
import { notify, report } from "../../parts/Toast";
import { t } from "../../texts";

interface Removed {
  board: string;
  card: string;
  /** It is really gone; until then it only isn't shown. */
  isDone?: true;
}

export const removed = createStore<readonly Removed[]>([]);

const putBack = (card: string) => removed.set((all) => all.filter((one) => one.card !== card));

/** They have gone with their board. */
export const forgetRemoved = (board: string) => removed.set((all) => all.filter((one) => one.board !== board));

async function carryOut(one: Removed) {
  if (!removed.get().includes(one)) return;
  const { board, card } = one;
  removed.set((all) => all.map((one) => (one.card === card ? { ...one, isDone: true } : one)));
  try {
    await act("deleteCard", { boardId: board, id: card });
    dropUnsaved(`boards/${board}/${card}`);
  } catch (problem) {
    putBack(card);
    report(problem);
  }
}

/** The card is gone at once, and its picture is deleted only when nobody can take it back any more. */
export function removeCard(board: string, card: string) {
  const one = { board, card };
  removed.set((all) => [...all, one]);
  notify(t("Removed", "Odebráno"), {
    label: t("Undo", "Vrátit zpět"),
    run: () => putBack(card),
    otherwise: () => carryOut(one),
  });
}
