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

/** Its first pictures, else its colours. */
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
  /** They stand among other things of their project. */
  small?: boolean;
}

/** Boards by their first pictures. What is dropped on one stands on it. */
export const Tiles = ({ boards, small }: Props) => (
  <ul role="list" className={css.tiles} data-small={small}>
    {boards.map((board) => (
      <Tile key={board.id} board={board} withProject={!small} />
    ))}
  </ul>
);
