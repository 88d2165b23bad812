import { useStore } from "../bridge/store";
import { Button } from "../parts/Button";
import { t } from "../texts";
import { Sign } from "./Connecting";
import { Letters } from "./Letters";
import css from "./phone.module.css";
import { askAgain } from "./talk/asking";
import { away } from "./talk/computer";
import { computerName } from "./talk/home";
import { lastDraft } from "./drafts";

/**
 * Shown if the app is opened while the computer can't be reached. Continues by itself as soon as the computer answers.
 */
export function Asleep() {
  const now = useStore(away);
  const isOffline = now?.why === "offline";
  const draft = lastDraft();
  return (
    <Sign
      title={isOffline ? t("No connection here", "Tady není připojení") : t("{0} is asleep", "{0} spí", computerName())}
      lead={
        isOffline
          ? t("As soon as there is one, this page continues by itself.", "Jakmile bude, stránka se rozběhne sama.")
          : now?.says
            ? `${now.says} ${t("Once it's back, this page continues by itself.", "Jakmile se vrátí, stránka se rozběhne sama.")}`
            : t(
                "Or it's offline, Tavrel is closed, or phones aren't allowed in. Once it's back, this page continues by itself.",
                "Nebo je bez internetu, Tavrel je zavřený, nebo nepouští telefony. Jakmile se vrátí, stránka se rozběhne sama.",
              )
      }
    >
      <Letters />
      {draft && (
        <p className={css.quiet}>
          {t("What you began to write to {0} is kept.", "Co jste začali psát, zůstává ({0}).", draft)}
        </p>
      )}
      <Button size="large" onPress={askAgain}>
        {t("Try again", "Zkusit znovu")}
      </Button>
    </Sign>
  );
}
