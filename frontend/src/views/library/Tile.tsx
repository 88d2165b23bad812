import { Film, Play } from "lucide-react";
import { memo, useState } from "react";
import { Avatar } from "../../components/Avatar";
import { formatNumber, t } from "../../texts";
import { formatDuration } from "./draft";
import { useMediaAgent } from "./useMediaAgent";
import { type LibraryCopy, smallPictureUrl } from "./media";
import css from "./library.module.css";

interface TileProps {
  copy: LibraryCopy;
  /** Position among the selected files, starting at 1. */
  selectionNumber?: number;
  /** Whether any file is selected. Pressing the picture then selects it, too. */
  isSelecting: boolean;
  /** Whether the Tab key reaches this tile. Arrow keys lead to the others. */
  reachable: boolean;
  onOpen: (copy: LibraryCopy) => void;
  /** With `from`, also selects everything between this file and the last selected one. */
  onSelect: (id: string, from?: boolean) => void;
}

/** Label for the results of an interrupted job. */
const unfinished = () => t("Unfinished", "Nedokončené");

export const Tile = memo(function Tile({ copy, selectionNumber, isSelecting, reachable, onOpen, onSelect }: TileProps) {
  const mediaAgent = useMediaAgent(copy);
  const [isAvailable, setAvailable] = useState(true);
  const isVideo = copy.type === "video";
  const stop = reachable ? 0 : -1;
  const words = [
    isVideo ? t("Video", "Video") : t("Photo", "Fotka"),
    copy.name,
    copy.seconds && formatDuration(copy.seconds),
    mediaAgent && t("Made by {0}", "Vyrobil agent {0}", mediaAgent.name),
    copy.outputReady === false && unfinished(),
  ];
  return (
    <li className={css.tile} data-marked={selectionNumber !== undefined || undefined}>
      <button
        type="button"
        data-tile
        tabIndex={stop}
        aria-label={words.filter(Boolean).join(", ")}
        onClick={({ shiftKey, ctrlKey }) => (isSelecting || ctrlKey ? onSelect(copy.id, shiftKey) : onOpen(copy))}
      >
        {isAvailable ? (
          <img
            src={smallPictureUrl(copy.id)}
            alt=""
            loading="lazy"
            draggable={false}
            onError={() => setAvailable(false)}
          />
        ) : (
          <Film aria-hidden />
        )}
        {mediaAgent && <Avatar face={mediaAgent.avatar} size={24} />}
        {copy.outputReady === false && (
          <span className={css.length} data-unfinished>
            {unfinished()}
          </span>
        )}
        {isVideo && (
          <span className={css.length}>
            <Play aria-hidden />
            {copy.seconds ? formatDuration(copy.seconds) : null}
          </span>
        )}
      </button>
      <button
        type="button"
        role="checkbox"
        tabIndex={stop}
        className={css.mark}
        aria-checked={selectionNumber !== undefined}
        aria-label={t("Select {0}", "Označit {0}", copy.name)}
        onClick={({ shiftKey }) => onSelect(copy.id, shiftKey)}
      >
        {selectionNumber !== undefined && formatNumber(selectionNumber)}
      </button>
    </li>
  );
});
