import { Play } from "lucide-react";
import { useEffect } from "react";
import { listen } from "../../bridge/events";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { clock } from "./draft";
import { type Copy, madeBy, smallPicture } from "./media";
import { openCopy } from "./places";
import css from "./library.module.css";

const none: Copy[] = [];

/** Thumbnails of the photos and videos that a run has made. Pressing one opens it in the library. */
export function MadeMedia({ run }: { run: string }) {
  const hasMedia = useWorkspace(({ hasMedia }) => hasMedia === true);
  const { value: copies = none, reload } = useAnswer(
    () => (hasMedia ? madeBy(run).catch(() => none) : Promise.resolve(none)),
    [run, hasMedia],
  );
  useEffect(() => listen("quarn:media-progress", ({ status }) => status === "ready" && void reload()), [reload]);
  if (copies.length === 0) return null;
  return (
    <ul role="list" className={css.made} aria-label={t("What was made", "Co vzniklo")}>
      {copies.map((copy) => (
        <li key={copy.id}>
          <button
            type="button"
            aria-label={[t("Open {0}", "Otevřít {0}", copy.name), copy.seconds && clock(copy.seconds)]
              .filter(Boolean)
              .join(", ")}
            onClick={() => openCopy(copy)}
          >
            <img src={smallPicture(copy.id)} alt="" />
            {copy.type === "video" && (
              <span className={css.length}>
                <Play aria-hidden />
                {copy.seconds ? clock(copy.seconds) : null}
              </span>
            )}
          </button>
        </li>
      ))}
    </ul>
  );
}
