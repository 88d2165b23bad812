import { useEffect } from "react";
import { useStore } from "../bridge/store";
import { useAsync } from "../bridge/useAsync";
import { workspaceCall } from "../bridge/workspace";
import { Button } from "../components/Button";
import { Status } from "../components/Status";
import { t } from "../texts";
import { explain } from "../texts/problems";
import css from "./Frame.module.css";
import { dismiss, dismissed } from "./dismissed";
import { navigate } from "./route";

const checkInterval = 600_000;
/**
 * Seconds after a backup was due until the user is told. Many causes disappear by then, such as a full or a
 * disconnected disk.
 */
const gracePeriod = 3 * 86_400;
const damaged = "The workspace is damaged; a restart mends it";

interface BackupProblem {
  error: string;
  /** When the latest existing backup was made. */
  last: number;
}

async function findBackupProblem(): Promise<BackupProblem | undefined> {
  const { policy, status } = await workspaceCall("backupPolicy", {});
  if (!policy.enabled || status.error === undefined) return undefined;
  const last = (await workspaceCall("backups", {}))[0]?.createdAt ?? 0;
  const isOverdue = Date.now() / 1000 > last + policy.intervalHours * 3600 + gracePeriod;
  return isOverdue || status.error === damaged ? { error: status.error, last } : undefined;
}

/** Notice that backups fail. */
export function BackupWarning() {
  const { value: problem, reload } = useAsync(findBackupProblem, []);
  useEffect(() => {
    const timer = setInterval(() => void reload(), checkInterval);
    return () => clearInterval(timer);
  }, [reload]);
  const notice = `no-backups:${problem?.last}`;
  const isSeen = useStore(dismissed, (ids) => ids.includes(notice));
  if (!problem || isSeen) return null;
  return (
    <div className={css.notice}>
      <Status>
        {t("Your work isn't being backed up.", "Vaše práce se nezálohuje.")} {explain(problem.error)}
      </Status>
      <Button size="small" onPress={() => dismiss(notice)}>
        {t("Not now", "Teď ne")}
      </Button>
      <Button size="small" tone="main" onPress={() => navigate("settings", "copies")}>
        {t("Backups", "Zálohy")}
      </Button>
    </div>
  );
}
