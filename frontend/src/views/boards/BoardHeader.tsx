import { Ellipsis, LayoutDashboard, Palette, Trash2 } from "lucide-react";
import { useState } from "react";
import { type Board, boardAction } from "../../bridge/boards";
import { dropUnsaved } from "../../bridge/drafts";
import { useWorkspace } from "../../bridge/workspace";
import { IconButton } from "../../components/Button";
import { Menu } from "../../components/Menu";
import { RemoveDialog } from "../../components/RemoveDialog";
import { t } from "../../texts";
import { updateCardSetting } from "../reception/day";
import { AddMenu } from "./AddMenu";
import { AskAgent } from "./AskAgent";
import { Colors } from "./Colors";
import { openAllBoards } from "./navigation";
import { clearRemovedCards } from "./removedCards";
import { StyleDialog } from "./StyleDialog";
import { cardsText } from "./Tiles";
import css from "./boards.module.css";

interface Props {
  board: Board;
  /** Number of visible cards. */
  count: number;
  /** Hides the main actions, which an empty board shows below. */
  isEmpty: boolean;
}

/** Header of a board with its name and actions. Stays visible while the cards scroll. */
export function BoardHeader({ board, count, isEmpty }: Props) {
  const [dialog, setDialog] = useState<"style" | "remove">();
  const project = useWorkspace(({ projects }) => projects.find(({ id }) => id === board.projectIds[0])?.name);
  const isFree = board.view === "collage";
  const close = () => setDialog(undefined);
  const remove = async () => {
    await boardAction("deleteBoard", { id: board.id, confirmed: true });
    clearRemovedCards(board.id);
    dropUnsaved(`boards/${board.id}`);
    if (board.daily) await updateCardSetting();
    openAllBoards();
  };
  return (
    <header className={css.head}>
      <div>
        <h1 title={board.name}>{board.name}</h1>
        <p>{[cardsText(count), project].filter(Boolean).join(" · ")}</p>
      </div>
      <Colors colors={board.palette} />
      {!isEmpty && (
        <IconButton
          icon={LayoutDashboard}
          label={t("Place cards freely", "Rozmístit karty volně")}
          chosen={isFree}
          onPress={() => boardAction("saveBoard", { id: board.id, view: isFree ? "grid" : "collage" })}
        />
      )}
      <Menu
        placement="bottom-end"
        items={[
          { label: t("Name and style", "Název a styl"), icon: Palette, onChoose: () => setDialog("style") },
          null,
          {
            label: t("Remove the board", "Odebrat nástěnku"),
            icon: Trash2,
            danger: true,
            onChoose: () => setDialog("remove"),
          },
        ]}
      >
        <IconButton icon={Ellipsis} label={t("More", "Další")} />
      </Menu>
      {!isEmpty && <AskAgent board={board} />}
      {!isEmpty && <AddMenu board={board} />}
      {dialog === "style" && <StyleDialog board={board} onOpen={() => setDialog("style")} onClose={close} />}
      {dialog === "remove" && (
        <RemoveDialog
          name={board.name}
          lead={t("Its cards and pictures are removed, too.", "Zmizí i s kartami a obrázky.")}
          onRemove={remove}
          onClose={close}
        />
      )}
    </header>
  );
}
