import { useStore } from "../bridge/store";
import { formatTime, t } from "../texts";
import css from "./phone.module.css";
import { unreachable } from "./api/computer";
import { computerName } from "./api/home";

/** Notice that the computer can't be reached any more. The data loaded before stays visible. */
export function UnreachableNotice() {
  const now = useStore(unreachable);
  if (!now) return null;
  const time = formatTime(now.since);
  return (
    <p className={css.notice} role="status">
      {now.reason === "offline"
        ? t("No connection here. Last updated at {0}.", "Tady není připojení. Poslední stav: {0}.", time)
        : now.userMessage
          ? `${now.userMessage} ${t("Last updated at {0}.", "Poslední stav: {0}.", time)}`
          : t(
              "{0} is asleep or offline. Last updated at {1}.",
              "{0} spí, nebo je bez internetu. Poslední stav: {1}.",
              computerName(),
              time,
            )}
    </p>
  );
}
