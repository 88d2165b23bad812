import { Images } from "lucide-react";
import { type Summary, smallPicture } from "../../bridge/boards";
import { useStore } from "../../bridge/store";
import { useWorkspace } from "../../bridge/workspace";
import { address } from "../../frame/place";
import { counted, t } from "../../texts";
import { Stripes } from "./Card";
import { removed } from "./removing";
import { asBoard } from "./useThrowing";
import css from "./boards.module.css";

export const cardsIn = (count: number) =>
  count === 0
    ? t("Empty", "Prázdná")
    : counted(count, ["{0} card", "{0} cards"], ["{0} karta", "{0} karty", "{0} karet"]);

/** Cover of a board: its first pictures, or else its colors. */
function Cover({ covers, colors }: Summary) {
  const pictures = covers.filter((cover) => cover !== null);
  if (pictures.length > 0)
    return (
      <span className={css.covers}>
        {pictures.map((picture, index) => (
          <img key={index} src={smallPicture(picture)} alt="" decoding="async" draggable={false} />
        ))}
      </span>
    );
  if (colors?.length) return <Stripes colours={colors} />;
  return (
    <span className={css.plain}>
      <Images aria-hidden />
    </span>
  );
}

function Tile({ board, withProject }: { board: Summary; withProject: boolean }) {
  const leaving = useStore(removed, (all) => all.filter((one) => one.board === board.id && !one.isDone).length);
  const project = useWorkspace(({ projects }) => projects.find(({ id }) => id === board.projectIds[0])?.name);
  return (
    <li {...asBoard(board.id)}>
      <a href={address("projects", "boards", board.id)} draggable={false}>
        <Cover {...board} />
        <strong>{board.name}</strong>
        <small>{[cardsIn(board.count - leaving), withProject && project].filter(Boolean).join(" · ")}</small>
      </a>
    </li>
  );
}

interface Props {
  boards: readonly Summary[];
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
