import { useState } from "react";
import { useAnswer } from "../../bridge/useAnswer";
import { refreshWorkspace, workspaceCall } from "../../bridge/workspace";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { Card, Entry, Problem, Section } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { notify } from "../../parts/Toast";
import { currentLanguage, formatBytes, t } from "../../texts";

interface Backup {
  filename: string;
  bytes: number;
  createdAt: number;
}

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    backup: { payload: object; result: { path: string } };
    backups: { payload: object; result: Backup[] };
    previewBackup: { payload: { filename: string }; result: { token: string } };
    restoreBackup: { payload: { filename: string; token: string; confirmed: true }; result: { safetyBackup: string } };
  }
}

const moment = ({ createdAt }: Backup) =>
  new Date(createdAt * 1000).toLocaleString(currentLanguage(), { dateStyle: "medium", timeStyle: "short" });

function Restore({ backup, onClose }: { backup: Backup; onClose: () => void }) {
  const preview = useAnswer(() => workspaceCall("previewBackup", { filename: backup.filename }), [backup.filename]);
  const restore = async () => {
    await workspaceCall("restoreBackup", { filename: backup.filename, token: preview.value!.token, confirmed: true });
    await refreshWorkspace();
    notify(t("The backup is restored", "Záloha je obnovená"));
    onClose();
  };
  return (
    <Dialog
      title={t("Go back to {0}?", "Vrátit se k {0}?", moment(backup))}
      lead={t(
        "Everything in the workspace is replaced by what it held then. Today's state is kept as a backup of its own.",
        "Vše v pracovním prostoru se nahradí tím, co v něm bylo tehdy. Dnešní stav zůstane jako samostatná záloha.",
      )}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" disabled={!preview.value} onPress={restore}>
            {t("Restore", "Obnovit")}
          </Button>
        </>
      }
    >
      {preview.problem !== undefined && <Problem problem={preview.problem} onRetry={preview.reload} />}
      {!preview.value && !preview.problem && (
        <Working small label={t("Checking the backup…", "Kontroluje se záloha…")} />
      )}
    </Dialog>
  );
}

export function Backups() {
  const backups = useAnswer(() => workspaceCall("backups", {}), []);
  const [chosen, setChosen] = useState<Backup>();
  const backUp = async () => {
    await workspaceCall("backup", {});
    await backups.reload();
    notify(t("Backup made", "Záloha vytvořena"));
  };
  return (
    <Section
      title={t("Copies", "Kopie")}
      actions={<Button onPress={backUp}>{t("Back up now", "Zálohovat hned")}</Button>}
    >
      {backups.problem !== undefined && <Problem problem={backups.problem} onRetry={backups.reload} />}
      {backups.value && (
        <Card>
          {backups.value.map((backup) => (
            <Entry key={backup.filename} title={moment(backup)} detail={formatBytes(backup.bytes)}>
              <Button size="small" onPress={() => setChosen(backup)}>
                {t("Restore", "Obnovit")}…
              </Button>
            </Entry>
          ))}
          {backups.value.length === 0 && (
            <Entry
              title={t("No copies yet", "Zatím žádné kopie")}
              detail={t("Make the first one now; it takes a moment.", "Vytvořte první; chvilku to potrvá.")}
            />
          )}
        </Card>
      )}
      {chosen && <Restore backup={chosen} onClose={() => setChosen(undefined)} />}
    </Section>
  );
}
