import { useState } from "react";
import { Refusal } from "../../bridge/call";
import { type Answer, useAnswer } from "../../bridge/useAnswer";
import { refreshWorkspace, workspaceCall } from "../../bridge/workspace";
import { Button } from "../../parts/Button";
import { Toggle } from "../../parts/Choice";
import { Dialog } from "../../parts/Dialog";
import { Select } from "../../parts/Menu";
import { Card, Entry, Problem, Section } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { notify } from "../../parts/Toast";
import { counted, formatAgo, formatBytes, formatMoment, formatNumber, t } from "../../texts";

interface Backup {
  filename: string;
  bytes: number;
  createdAt: number;
}

interface BackupPolicy {
  enabled: boolean;
  intervalHours: number;
  keep: number;
}

interface Automation {
  policy: BackupPolicy;
  status: { status: string; at?: number };
}

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    backupPolicy: { payload: object; result: Automation };
    saveBackupPolicy: { payload: BackupPolicy; result: BackupPolicy };
    backup: { payload: object; result: { path: string } };
    backups: { payload: object; result: Backup[] };
    previewBackup: { payload: { filename: string }; result: { token: string } };
    restoreBackup: { payload: { filename: string; token: string; confirmed: true }; result: { safetyBackup: string } };
  }
}

const moment = ({ createdAt }: Backup) => formatMoment(createdAt);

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

const intervals = [1, 6, 12, 24, 72, 168];
const copies = [3, 7, 14, 30, 100];

/** The offered numbers and the one in use, which an earlier version may have stored. */
const numbers = (offered: number[], used: number, label: (value: number) => string) =>
  [...new Set([...offered, used])]
    .sort((left, right) => left - right)
    .map((value) => ({ value: String(value), label: label(value) }));

function Automatic({ answer }: { answer: Answer<Automation> }) {
  if (answer.problem !== undefined && !answer.value)
    return <Problem problem={answer.problem} onRetry={answer.reload} />;
  if (!answer.value) return null;
  const { policy, status } = answer.value;
  const change = async (part: Partial<BackupPolicy>) => {
    const saved = await workspaceCall("saveBackupPolicy", { ...policy, ...part });
    answer.set({ policy: saved, status });
  };
  return (
    <Card>
      <Toggle
        label={t("Back up by itself", "Zálohovat automaticky")}
        hint={status.at ? t("Last backup: {0}", "Poslední záloha: {0}", formatAgo(status.at)) : undefined}
        checked={policy.enabled}
        onChange={(enabled) => change({ enabled })}
      />
      {policy.enabled && (
        <Entry title={t("How often and how many", "Jak často a kolik")}>
          <Select
            label={t("Interval", "Interval")}
            value={String(policy.intervalHours)}
            options={numbers(intervals, policy.intervalHours, (hours) =>
              formatNumber(hours, { style: "unit", unit: "hour", unitDisplay: "long" }),
            )}
            onChange={(hours) => change({ intervalHours: Number(hours) })}
          />
          <Select
            label={t("Copies to keep", "Kolik kopií ponechat")}
            value={String(policy.keep)}
            options={numbers(copies, policy.keep, (keep) =>
              counted(keep, ["{0} copy", "{0} copies"], ["{0} kopie", "{0} kopie", "{0} kopií"]),
            )}
            onChange={(keep) => change({ keep: Number(keep) })}
          />
        </Entry>
      )}
    </Card>
  );
}

function Copies() {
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

/** Nothing speaks of backups as long as the back end makes none. */
const isUnknown = (problem: unknown) =>
  problem instanceof Refusal && problem.message === "Unsupported workspace operation";

export function Backups() {
  const automation = useAnswer(() => workspaceCall("backupPolicy", {}), []);
  if (isUnknown(automation.problem)) return null;
  return (
    <>
      <Section
        title={t("Backups", "Zálohy")}
        lead={t(
          "Copies of your whole workspace, kept on this computer.",
          "Kopie celého pracovního prostoru, uložené na tomto počítači.",
        )}
      >
        <Automatic answer={automation} />
      </Section>
      <Copies />
    </>
  );
}
