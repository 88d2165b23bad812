import type { ViewProps } from "../../frame/page";
import { AllBoards } from "./AllBoards";
import { BoardPage } from "./BoardPage";

/** `#/projects/boards` shows all boards, `…/boards/ID` one board, `…/boards/ID/CARD` one with a card open. */
export default function Boards({ rest: [board, card] }: ViewProps) {
  return board ? <BoardPage key={board} id={board} openedCard={card} /> : <AllBoards />;
}
