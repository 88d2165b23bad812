import { call } from "../../bridge/call";
import { useAnswer } from "../../bridge/useAnswer";
import { workspaceCall } from "../../bridge/workspace";
import { Button } from "../../parts/Button";
import { Toggle } from "../../parts/Choice";
import { Select } from "../../parts/Menu";
import { Card, Entry, Problem, Section } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { notify } from "../../parts/Toast";
import { counted, formatAgo, formatBytes, formatNumber, t } from "../../texts";
import { Backups } from "./Backups";

interface SpaceReport {
  kinds: Partial<Record<"browserCaches" | "oldBackups" | "oldRestorePoints", { bytes: number; items: number }>>;
  freeable: number;
  total: number;
}

export interface BackupPolicy {
  enabled: boolean;
  intervalHours: number;
  keep: number;
}

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    backupPolicy: { payload: object; result: { policy: BackupPolicy; status: { status: string; at?: number } } };
    saveBackupPolicy: { payload: BackupPolicy; result: BackupPolicy };
  }
}

const kinds = {
  browserCaches: () => t("Browser caches", "Mezipaměti prohlížeče"),
  oldBackups: () => t("Backups beyond the two newest", "Zálohy kromě dvou nejnovějších"),
  oldRestorePoints: () => t("Restore points older than 30 days", "Body obnovy starší než 30 dní"),
};

function Space() {
  const space = useAnswer(async () => (await call("storage_space", { action: "usage" })) as SpaceReport, []);
  const free = async () => {
    const { freed, after } = (await call("storage_space", { action: "free" })) as { freed: number; after: SpaceReport };
    space.set(after);
    notify(t("{0} freed", "Uvolněno {0}", formatBytes(freed)));
  };
  const report = space.value;
  return (
    <Section
      title={t("Space", "Místo")}
      lead={
        report &&
        t(
          "Your workspace takes {0} on this computer.",
          "Váš pracovní prostor zabírá na tomto počítači {0}.",
          formatBytes(report.total),
        )
      }
      actions={
        report &&
        report.freeable > 0 && (
          <Button tone="main" onPress={free}>
            {t("Free {0}", "Uvolnit {0}", formatBytes(report.freeable))}
          </Button>
        )
      }
    >
      {space.problem !== undefined && <Problem problem={space.problem} onRetry={space.reload} />}
      {!report && !space.problem && <Working small label={t("Measuring…", "Měří se…")} />}
      {report && (
        <Card>
          {(Object.keys(kinds) as (keyof typeof kinds)[]).map((kind) => (
            <Entry key={kind} title={kinds[kind]()}>
              {formatBytes(report.kinds[kind]?.bytes ?? 0)}
            </Entry>
          ))}
        </Card>
      )}
    </Section>
  );
}

const intervals = [1, 6, 12, 24, 72, 168];
const copies = [3, 7, 14, 30, 100];

/** The offered numbers and the one in use, which an earlier version may have stored. */
const numbers = (offered: number[], used: number, label: (value: number) => string) =>
  [...new Set([...offered, used])]
    .sort((left, right) => left - right)
    .map((value) => ({ value: String(value), label: label(value) }));

function Automatic() {
  const answer = useAnswer(() => workspaceCall("backupPolicy", {}), []);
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

export function Storage() {
  return (
    <>
      <Section
        title={t("Backups", "Zálohy")}
        lead={t(
          "Copies of your whole workspace, kept on this computer.",
          "Kopie celého pracovního prostoru, uložené na tomto počítači.",
        )}
      >
        <Automatic />
      </Section>
      <Backups />
      <Space />
    </>
  );
}
