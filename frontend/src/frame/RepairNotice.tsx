import type { ReactNode } from "react";
import type { Setting } from "../bridge/records";
import { saveRecord, useWorkspace } from "../bridge/workspace";
import { Button } from "../components/Button";
import { Status } from "../components/Status";
import { counted, formatList, t } from "../texts";
import css from "./Frame.module.css";

export interface RepairResult {
  missing: number;
  fromBackup: number;
  /** Whether more may be missing, because the list of what there was is damaged, too. */
  mayLackMore: boolean;
  /** Names of the agents restored from a backup. Their permissions are those from the day of the backup. */
  agentsFromBackup: string[];
}

/** Ids of the settings records in which the back end reports what has happened before a start. */
const reportRow = "repair-report";
const lostRow = "lost-last-writes";

export function describeRepair({ missing, fromBackup, mayLackMore }: RepairResult) {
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

/** Notice about something that has happened to the workspace before this start. Shown until the user confirms it. */
function StartupNotice({ row, children }: { row: string; children: ReactNode }) {
  return (
    <div className={css.notice}>
      <Status>{children}</Status>
      <Button size="small" onPress={() => saveRecord("settings", { id: row, seen: true })}>
        {t("OK", "OK")}
      </Button>
    </div>
  );
}

const useUnseen = (row: string) => useWorkspace(({ settings }) => settings.find(({ id, seen }) => id === row && !seen));

export function RepairNotice() {
  const report = useUnseen(reportRow) as (Setting & RepairResult) | undefined;
  if (!report) return null;
  const agents = report.agentsFromBackup;
  return (
    <StartupNotice row={reportRow}>
      {t("Your workspace was repaired.", "Váš pracovní prostor je opravený.")} {describeRepair(report)}
      {agents.length > 0 &&
        ` ${t(
          "Check what these agents may do, because their rights come from the backup, too: {0}.",
          "Zkontrolujte, co smějí tito agenti, protože ze zálohy jsou i jejich oprávnění: {0}.",
          formatList(agents),
        )}`}
    </StartupNotice>
  );
}

export function LostWritesNotice() {
  const lost = useUnseen(lostRow);
  if (!lost) return null;
  return (
    <StartupNotice row={lostRow}>
      {t(
        "The computer stopped while Tavrel was saving. What you did last may be missing.",
        "Počítač se zastavil, když Tavrel ukládal. To poslední, co jste předtím udělali, možná chybí.",
      )}
    </StartupNotice>
  );
}
