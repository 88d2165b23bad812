import { Images } from "lucide-react";
import { type BoardSummary, smallPictureUrl } from "../../bridge/boards";
import { useStore } from "../../bridge/store";
import { useWorkspace } from "../../bridge/workspace";
import { linkTo } from "../../frame/route";
import { counted, t } from "../../texts";
import { Stripes } from "./Card";
import { removedCards } from "./removedCards";
import { boardDropTarget } from "./useBoardDrop";
import css from "./boards.module.css";

export const cardsText = (count: number) =>
  count === 0
    ? t("Empty", "Prázdná")
    : counted(count, ["{0} card", "{0} cards"], ["{0} karta", "{0} karty", "{0} karet"]);

/** Cover of a board: its first pictures, or else its colors. */
function Cover({ covers, colors }: BoardSummary) {
  const pictures = covers.filter((cover) => cover !== null);
  if (pictures.length > 0)
    return (
      <span className={css.covers}>
        {pictures.map((picture, index) => (
          <img key={index} src={smallPictureUrl(picture)} alt="" decoding="async" draggable={false} />
        ))}
      </span>
    );
  if (colors?.length) return <Stripes colors={colors} />;
  return (
    <span className={css.plain}>
      <Images aria-hidden />
    </span>
  );
}

function Tile({ board, withProject }: { board: BoardSummary; withProject: boolean }) {
  const removedCount = useStore(
    removedCards,
    (all) => all.filter((one) => one.board === board.id && !one.isDeleted).length,
  );
  const project = useWorkspace(({ projects }) => projects.find(({ id }) => id === board.projectIds[0])?.name);
  return (
    <li {...boardDropTarget(board.id)}>
      <a href={linkTo("projects", "boards", board.id)} draggable={false}>
        <Cover {...board} />
        <strong>{board.name}</strong>
        <small>{[cardsText(board.count - removedCount), withProject && project].filter(Boolean).join(" · ")}</small>
      </a>
    </li>
  );
}

interface Props {
  boards: readonly BoardSummary[];
  /** Smaller tiles, for a project's page. */
  small?: boolean;
}

/** Grid of boards with their covers. Items can be dropped on a tile to add them to its board. */
export const Tiles = ({ boards, small }: Props) => (
  <ul role="list" className={css.tiles} data-small={small}>
    {boards.map((board) => (
      <Tile key={board.id} board={board} withProject={!small} />
    ))}
  </ul>
);
