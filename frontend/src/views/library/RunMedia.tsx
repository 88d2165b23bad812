import { Play } from "lucide-react";
import { useEffect } from "react";
import { listen } from "../../bridge/events";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { formatDuration } from "./draft";
import { type LibraryCopy, runOutputs, smallPictureUrl } from "./media";
import { openCopy } from "./navigation";
import css from "./library.module.css";

const none: LibraryCopy[] = [];

/** Thumbnails of the photos and videos that a run has made. Pressing one opens it in the library. */
export function RunMedia({ run }: { run: string }) {
  const hasMedia = useWorkspace(({ hasMedia }) => hasMedia === true);
  const { value: copies = none, reload } = useAsync(
    () => (hasMedia ? runOutputs(run).catch(() => none) : Promise.resolve(none)),
    [run, hasMedia],
  );
  useEffect(() => listen("quarn:media-progress", ({ status }) => status === "ready" && void reload()), [reload]);
  if (copies.length === 0) return null;
  return (
    <ul role="list" className={css.runMedia} aria-label={t("What was made", "Co vzniklo")}>
      {copies.map((copy) => (
        <li key={copy.id}>
          <button
            type="button"
            aria-label={[t("Open {0}", "Otevřít {0}", copy.name), copy.seconds && formatDuration(copy.seconds)]
              .filter(Boolean)
              .join(", ")}
            onClick={() => openCopy(copy)}
          >
            <img src={smallPictureUrl(copy.id)} alt="" />
            {copy.type === "video" && (
              <span className={css.length}>
                <Play aria-hidden />
                {copy.seconds ? formatDuration(copy.seconds) : null}
              </span>
            )}
          </button>
        </li>
      ))}
    </ul>
  );
}
