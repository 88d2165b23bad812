import { Check } from "lucide-react";
import { useCallback, useState } from "react";
import { boardAction } from "../../bridge/boards";
import { moveFocusByKey } from "../../components/rovingFocus";
import { counted, t } from "../../texts";
import css from "./boards.module.css";

/** Number of pictures per request, so that a slow server doesn't delay all others. */
const batchSize = 4;

/** Thumbnails of pictures on the web by URL, null if there is none. `loadThumbnails` loads them. */
export function useThumbnails() {
  const [small, setSmall] = useState<Record<string, string | null>>({});
  const loadThumbnails = useCallback((urls: readonly string[]) => {
    for (let from = 0; from < urls.length; from += batchSize) {
      const some = urls.slice(from, from + batchSize);
      const show = (found: Record<string, string>) =>
        setSmall((all) => ({ ...all, ...Object.fromEntries(some.map((url) => [url, found[url] ?? null])) }));
      boardAction("previews", { urls: some }).then(show, () => show({}));
    }
  }, []);
  return { small, loadThumbnails };
}

export interface OfferedPicture {
  url: string;
  /** Thumbnail, undefined while it loads. Null if it can't be loaded; the picture is then not offered. */
  small?: string | null;
  name: string;
  caption?: string;
}

interface Props {
  offers: readonly OfferedPicture[];
  chosen: readonly string[];
  onChange: (urls: string[]) => void;
}

/** Pictures of which the user can select several. */
export const OfferedPictures = ({ offers, chosen, onChange }: Props) => (
  <ul
    role="list"
    className={css.photos}
    onKeyDown={(event) => event.key.length > 1 && moveFocusByKey(event, "button", "grid")}
  >
    {offers
      .filter(({ small }) => small !== null)
      .map(({ url, small, name, caption }) => {
        const isChosen = chosen.includes(url);
        return (
          <li key={url}>
            <button
              type="button"
              role="checkbox"
              aria-checked={isChosen}
              aria-label={name}
              disabled={!small}
              onClick={() => onChange(isChosen ? chosen.filter((one) => one !== url) : [...chosen, url])}
            >
              {small && <img src={small} alt="" draggable={false} />}
              {isChosen && <Check aria-hidden />}
            </button>
            {caption !== undefined && <small>{caption}</small>}
          </li>
        );
      })}
  </ul>
);

export const addPhotosLabel = (many: number) =>
  many === 0
    ? t("Add", "Přidat")
    : counted(many, ["Add {0} photo", "Add {0} photos"], ["Přidat {0} fotku", "Přidat {0} fotky", "Přidat {0} fotek"]);
