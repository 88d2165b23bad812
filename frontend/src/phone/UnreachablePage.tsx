import { useStore } from "../bridge/store";
import { Button } from "../components/Button";
import { t } from "../texts";
import { MessagePage } from "./PairingPage";
import { OutboxMessages } from "./OutboxMessages";
import css from "./phone.module.css";
import { pollNow } from "./api/polling";
import { unreachable } from "./api/computer";
import { computerName } from "./api/home";
import { lastDraft } from "./drafts";

/**
 * Shown if the app is opened while the computer can't be reached. Continues by itself as soon as the computer answers.
 */
export function UnreachablePage() {
  const now = useStore(unreachable);
  const isOffline = now?.reason === "offline";
  const draft = lastDraft();
  return (
    <MessagePage
      title={isOffline ? t("No connection here", "Tady není připojení") : t("{0} is asleep", "{0} spí", computerName())}
      lead={
        isOffline
          ? t("As soon as there is one, this page continues by itself.", "Jakmile bude, stránka se rozběhne sama.")
          : now?.userMessage
            ? `${now.userMessage} ${t("Once it's back, this page continues by itself.", "Jakmile se vrátí, stránka se rozběhne sama.")}`
            : t(
                "Or it's offline, Tavrel is closed, or phones aren't allowed in. Once it's back, this page continues by itself.",
                "Nebo je bez internetu, Tavrel je zavřený, nebo nepouští telefony. Jakmile se vrátí, stránka se rozběhne sama.",
              )
      }
    >
      <OutboxMessages />
      {draft && (
        <p className={css.notice}>
          {t("What you began to write to {0} is kept.", "Co jste začali psát, zůstává ({0}).", draft)}
        </p>
      )}
      <Button size="large" onPress={pollNow}>
        {t("Try again", "Zkusit znovu")}
      </Button>
    </MessagePage>
  );
}
