import { Film, Play } from "lucide-react";
import { memo, useState } from "react";
import { Avatar } from "../../parts/Avatar";
import { formatNumber, t } from "../../texts";
import { clock } from "./draft";
import { useMaker } from "./makers";
import { type Copy, smallPicture } from "./media";
import css from "./library.module.css";

interface TileProps {
  copy: Copy;
  /** Position among the selected files, starting at 1. */
  mark?: number;
  /** Whether any file is selected. Pressing the picture then selects it, too. */
  marking: boolean;
  /** Whether the Tab key reaches this tile. Arrow keys lead to the others. */
  reachable: boolean;
  onOpen: (copy: Copy) => void;
  /** With `from`, also selects everything between this file and the last selected one. */
  onMark: (id: string, from?: boolean) => void;
}

/** Label for the results of an interrupted job. */
const unfinished = () => t("Unfinished", "Nedokončené");

export const Tile = memo(function Tile({ copy, mark, marking, reachable, onOpen, onMark }: TileProps) {
  const maker = useMaker(copy);
  const [isSeen, setSeen] = useState(true);
  const isVideo = copy.type === "video";
  const stop = reachable ? 0 : -1;
  const words = [
    isVideo ? t("Video", "Video") : t("Photo", "Fotka"),
    copy.name,
    copy.seconds && clock(copy.seconds),
    maker && t("Made by {0}", "Vyrobil agent {0}", maker.name),
    copy.outputReady === false && unfinished(),
  ];
  return (
    <li className={css.tile} data-marked={mark !== undefined || undefined}>
      <button
        type="button"
        data-tile
        tabIndex={stop}
        aria-label={words.filter(Boolean).join(", ")}
        onClick={({ shiftKey, ctrlKey }) => (marking || ctrlKey ? onMark(copy.id, shiftKey) : onOpen(copy))}
      >
        {isSeen ? (
          <img src={smallPicture(copy.id)} alt="" loading="lazy" draggable={false} onError={() => setSeen(false)} />
        ) : (
          <Film aria-hidden />
        )}
        {maker && <Avatar face={maker.avatar} size={24} />}
        {copy.outputReady === false && (
          <span className={css.length} data-unfinished>
            {unfinished()}
          </span>
        )}
        {isVideo && (
          <span className={css.length}>
            <Play aria-hidden />
            {copy.seconds ? clock(copy.seconds) : null}
          </span>
        )}
      </button>
      <button
        type="button"
        role="checkbox"
        tabIndex={stop}
        className={css.mark}
        aria-checked={mark !== undefined}
        aria-label={t("Select {0}", "Označit {0}", copy.name)}
        onClick={({ shiftKey }) => onMark(copy.id, shiftKey)}
      >
        {mark !== undefined && formatNumber(mark)}
      </button>
    </li>
  );
});
