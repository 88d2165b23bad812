import { act } from "../../bridge/boards";
import { dropUnsaved } from "../../bridge/drafts";
import { createStore } from "../../bridge/store";
import { notify, report } from "../../parts/Toast";
import { t } from "../../texts";

interface Removed {
  board: string;
  card: string;
  /** Set when the card is deleted. Until then, it is only hidden. */
  isDone?: true;
}

export const removed = createStore<readonly Removed[]>([]);

const putBack = (card: string) => removed.set((all) => all.filter((one) => one.card !== card));

/** Forgets the removed cards of a deleted board. */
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

/** Hides the card at once, but deletes it only when the removal can no longer be undone. */
export function removeCard(board: string, card: string) {
  const one = { board, card };
  removed.set((all) => [...all, one]);
  notify(t("Removed", "Odebráno"), {
    label: t("Undo", "Vrátit zpět"),
    run: () => putBack(card),
    otherwise: () => carryOut(one),
  });
}
