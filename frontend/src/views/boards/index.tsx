import type { ViewProps } from "../../frame/page";
import { AllBoards } from "./AllBoards";
import { BoardPage } from "./BoardPage";

/** `#/projects/boards` are all boards, `…/boards/ID` is one, `…/boards/ID/CARD` one with a card open. */
export default function Boards({ rest: [board, card] }: ViewProps) {
  return board ? <BoardPage key={board} id={board} opened={card} /> : <AllBoards />;
}
