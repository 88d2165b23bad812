import { boardAction } from "../../bridge/boards";
import { dropUnsaved } from "../../bridge/drafts";
import { createStore } from "../../bridge/store";
import { notify, report } from "../../components/Toast";
import { t } from "../../texts";

interface RemovedCard {
  board: string;
  card: string;
  /** Set when the card is deleted. Until then, it is only hidden. */
  isDeleted?: true;
}

export const removedCards = createStore<readonly RemovedCard[]>([]);

const restoreCard = (card: string) => removedCards.set((all) => all.filter((one) => one.card !== card));

/** Clears the removed cards of a deleted board. */
export const clearRemovedCards = (board: string) => removedCards.set((all) => all.filter((one) => one.board !== board));

async function deleteNow(one: RemovedCard) {
  if (!removedCards.get().includes(one)) return;
  const { board, card } = one;
  removedCards.set((all) => all.map((one) => (one.card === card ? { ...one, isDeleted: true } : one)));
  try {
    await boardAction("deleteCard", { boardId: board, id: card });
    dropUnsaved(`boards/${board}/${card}`);
  } catch (problem) {
    restoreCard(card);
    report(problem);
  }
}

/** Hides the card at once, but deletes it only when the removal can no longer be undone. */
export function removeCard(board: string, card: string) {
  const one = { board, card };
  removedCards.set((all) => [...all, one]);
  notify(t("Removed", "Odebráno"), {
    label: t("Undo", "Vrátit zpět"),
    run: () => restoreCard(card),
    onExpire: () => deleteNow(one),
  });
}
