import { useState } from "react";
import { call } from "../bridge/call";
import { useStore } from "../bridge/store";
import { useWorkspace } from "../bridge/workspace";
import { Button } from "../components/Button";
import { Dialog } from "../components/Dialog";
import { Status } from "../components/Status";
import { counted, t } from "../texts";
import css from "./Frame.module.css";
import { dismiss, dismissed } from "./dismissed";

/**
 * Repairs the workspace and restarts. The repaired copy is only valid as long as nothing is written to the workspace,
 * so the restart follows immediately.
 */
async function repair() {
  await call("db_health", { action: "repair", salvage: true });
  await call("db_health", { action: "restart" });
}

const noticePrefix = "unreadable:";
const separator = "\n";

/** Notice about records that can't be read. All others remain usable. */
export function UnreadableRecords() {
  // After a start, unreadable records become known one by one, when something reads them.
  const records = useWorkspace(({ state, unreadable }) => (state === "ready" ? unreadable : []));
  const seen = useStore(dismissed, (ids) =>
    ids.filter((id) => id.startsWith(noticePrefix)).flatMap((id) => id.slice(noticePrefix.length).split(separator)),
  );
  const [asking, setAsking] = useState(false);
  if (records.every((record) => seen.includes(record))) return null;
  return (
    <div className={css.notice}>
      <Status>
        {counted(
          records.length,
          ["{0} record can't be read and was left out.", "{0} records can't be read and were left out."],
          [
            "{0} záznam nejde přečíst a chybí.",
            "{0} záznamy nejdou přečíst a chybí.",
            "{0} záznamů nejde přečíst a chybí.",
          ],
        )}
      </Status>
      <Button size="small" onPress={() => dismiss(noticePrefix + records.join(separator))}>
        {t("Not now", "Teď ne")}
      </Button>
      <Button size="small" tone="main" onPress={() => setAsking(true)}>
        {t("Repair", "Opravit")}…
      </Button>
      {asking && (
        <Dialog
          title={t("Repair the workspace?", "Opravit pracovní prostor?")}
          lead={t(
            "Tavrel looks for these records in your backups and restarts with a repaired copy. Anything that no backup has will be missing from it; the original file is kept. Agents that are working will stop.",
            "Tavrel tyto záznamy vyhledá v zálohách a restartuje se s opravenou kopií. Co není v žádné záloze, v ní bude chybět; původní soubor zůstane. Agenti, kteří pracují, přestanou.",
          )}
          onClose={() => setAsking(false)}
          footer={
            <>
              <Button onPress={() => setAsking(false)}>{t("Cancel", "Zrušit")}</Button>
              <Button tone="main" onPress={repair}>
                {t("Repair and restart", "Opravit a restartovat")}
              </Button>
            </>
          }
        />
      )}
    </div>
  );
}
