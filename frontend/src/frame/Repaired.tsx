import { saveRecord, useWorkspace } from "../bridge/workspace";
import { Button } from "../parts/Button";
import { Status } from "../parts/Status";
import { counted, formatList, t } from "../texts";
import css from "./Frame.module.css";

export interface Mended {
  missing: number;
  fromBackup: number;
  /** Parts that nothing lists any more: nobody knows what else was in them. */
  mayLackMore: boolean;
  /** Names. What they may do is what they were allowed on the day of that backup. */
  agentsFromBackup: string[];
}

/** Where the back end leaves it in the repaired workspace. */
const reportRow = "repair-report";

export function outcome({ missing, fromBackup, mayLackMore }: Mended) {
  const parts = [
    missing > 0
      ? counted(
          missing,
          [
            "{0} record couldn't be read anywhere and was left out.",
            "{0} records couldn't be read anywhere and were left out.",
          ],
          [
            "{0} záznam se nikde nedal přečíst a chybí.",
            "{0} záznamy se nikde nedaly přečíst a chybí.",
            "{0} záznamů se nikde nedalo přečíst a chybí.",
          ],
        )
      : mayLackMore
        ? t("Everything that could be read is back.", "Vše, co šlo přečíst, je zase na svém místě.")
        : t("Everything is back.", "Všechno je zase na svém místě."),
  ];
  if (mayLackMore)
    parts.push(
      t(
        "More may be missing: the list of what was there is damaged too.",
        "Možná chybí víc: poškozený je i seznam toho, co tu bylo.",
      ),
    );
  if (fromBackup > 0)
    parts.push(
      counted(
        fromBackup,
        ["{0} record comes from a backup.", "{0} records come from a backup."],
        ["{0} záznam je ze zálohy.", "{0} záznamy jsou ze zálohy.", "{0} záznamů je ze zálohy."],
      ),
    );
  return parts.join(" ");
}

/** What became of the workspace, once it is open again. */
export function Repaired() {
  const report = useWorkspace(({ settings }) => settings.find(({ id }) => id === reportRow)) as
    (Mended & { seen?: boolean }) | undefined;
  if (!report || report.seen) return null;
  const agents = report.agentsFromBackup;
  return (
    <div className={css.leftOut}>
      <Status>
        {t("Your workspace was repaired.", "Váš pracovní prostor je opravený.")} {outcome(report)}
        {agents.length > 0 &&
          ` ${t(
            "Check what these agents may do, because their rights come from the backup, too: {0}.",
            "Zkontrolujte, co smějí tito agenti, protože ze zálohy jsou i jejich oprávnění: {0}.",
            formatList(agents),
          )}`}
      </Status>
      <Button size="small" onPress={() => saveRecord("settings", { id: reportRow, seen: true })}>
        {t("OK", "OK")}
      </Button>
    </div>
  );
}
