import { useEffect, useState } from "react";
import { call } from "../../bridge/call";
import { flushInterfaceState } from "../../bridge/interfaceState";
import { isMailbox } from "../../bridge/mailboxes";
import type { Setting } from "../../bridge/records";
import { createQueue } from "../../bridge/queue";
import { type AsyncValue, useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspace, workspaceCall } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Card, CardRow, Page, Problem, Section } from "../../components/Page";
import { OpenPortableCopy } from "../../components/PortableCopy";
import { BusyIndicator } from "../../components/Progress";
import { closeToasts, notify } from "../../components/Toast";
import {
  counted,
  formatAgo,
  formatBytes,
  formatList,
  formatDateTime,
  formatNumber,
  t,
  useMinuteTick,
} from "../../texts";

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
  status: { status: string; lastAt?: number; error?: string };
}

interface Preview {
  token: string;
  counts: Record<string, number>;
}

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    backupPolicy: { payload: object; result: Automation };
    saveBackupPolicy: { payload: BackupPolicy; result: BackupPolicy };
    backup: { payload: object; result: { path: string } };
    backups: { payload: object; result: Backup[] };
    previewBackup: { payload: { filename: string }; result: Preview };
    mendBackup: { payload: { filename: string }; result: { filename: string; missing: number } };
    restoreBackup: { payload: { filename: string; token: string; confirmed: true }; result: { safetyBackup: string } };
  }
}

/** Maximum time in milliseconds for checking the accounts after a restore. */
const accountCheckTimeout = 10_000;

/** Key in localStorage for the backup that was made before the last restore. */
const safetyBackupKey = "tavrel:backups:forward";

/** Key in sessionStorage for the message to show after the page has reloaded. */
const restoredTimeKey = "tavrel:backups:back";

const formatBackupTime = ({ createdAt }: Backup) => formatDateTime(createdAt);

/** Summarizes the contents of a backup. */
function contents({ counts }: Preview) {
  return [
    counted(counts.conversations ?? 0, ["{0} chat", "{0} chats"], ["{0} chat", "{0} chaty", "{0} chatů"]),
    counted(counts.messages ?? 0, ["{0} message", "{0} messages"], ["{0} zpráva", "{0} zprávy", "{0} zpráv"]),
    counted(counts.tasks ?? 0, ["{0} run", "{0} runs"], ["{0} běh", "{0} běhy", "{0} běhů"]),
    counted(counts.agents ?? 0, ["{0} agent", "{0} agents"], ["{0} agent", "{0} agenti", "{0} agentů"]),
    counted(counts.projects ?? 0, ["{0} project", "{0} projects"], ["{0} projekt", "{0} projekty", "{0} projektů"]),
  ].join(" · ");
}

/**
 * Returns the names of the pages with connections that a restore turns off, because these reach the outside or may have
 * been revoked in the meantime.
 */
function disabledPages(settings: Setting[]) {
  const on = settings.filter(({ enabled }) => enabled === true);
  const pages: [string, (setting: Setting) => boolean][] = [
    [t("Channels", "Kanály"), (setting) => setting.kind === "publish-channel" && !isMailbox(setting)],
    [t("Mail", "Pošta"), isMailbox],
    [t("Phone", "Telefon"), ({ id }) => id === "mobile-access"],
    ["GitHub", ({ kind }) => kind === "service-connection"],
    [t("Skills", "Dovednosti"), ({ kind }) => kind === "environment-binding"],
  ];
  return pages.filter(([, isOfPage]) => on.some(isOfPage)).map(([name]) => name);
}

/** Shows what a backup contains before it is restored. That replaces everything, so the page reloads after it. */
function RestoreDialog({
  backup,
  onClose,
  onRepaired,
}: {
  backup: Backup;
  onClose: () => void;
  onRepaired: () => unknown;
}) {
  const preview = useAsync(() => workspaceCall("previewBackup", { filename: backup.filename }), [backup.filename]);
  const off = disabledPages(useWorkspace(({ settings }) => settings));
  const restore = async () => {
    // Pending changes must not overwrite what is restored, and pending deletions must not apply to it.
    await Promise.all([flushInterfaceState(), closeToasts()]);
    const connected = workspace.get().accounts.filter(({ status }) => status === "connected");
    const { filename } = backup;
    const back = await workspaceCall("restoreBackup", { filename, token: preview.value!.token, confirmed: true });
    // Restored accounts are only used after a check. Most still work, so the page waits for them instead of starting
    // without any.
    const checks = Promise.allSettled(connected.map(({ id }) => call("check_account", { id })));
    await Promise.race([checks, new Promise((resolve) => setTimeout(resolve, accountCheckTimeout))]);
    try {
      localStorage.setItem(safetyBackupKey, back.safetyBackup.split("/").at(-1)!);
      sessionStorage.setItem(restoredTimeKey, formatBackupTime(backup));
    } finally {
      location.reload(); // even if storing has failed, as on a full disk
    }
  };
  const repair = async () => {
    const { missing } = await workspaceCall("mendBackup", { filename: backup.filename });
    await onRepaired();
    notify(
      missing === 0
        ? t("A repaired copy is in the list", "Opravená kopie je v seznamu")
        : counted(
            missing,
            [
              "A repaired copy is in the list; {0} record is missing",
              "A repaired copy is in the list; {0} records are missing",
            ],
            [
              "Opravená kopie je v seznamu; {0} záznam chybí",
              "Opravená kopie je v seznamu; {0} záznamy chybí",
              "Opravená kopie je v seznamu; {0} záznamů chybí",
            ],
          ),
    );
    onClose();
  };
  return (
    <Dialog
      title={t("Go back to {0}?", "Vrátit se k záloze z {0}?", formatBackupTime(backup))}
      lead={t(
        "Everything in the workspace is replaced with what it contained then. Its current state is kept as a separate backup.",
        "Vše v pracovním prostoru se nahradí tím, co v něm bylo tehdy. Současný stav zůstane jako samostatná záloha.",
      )}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          {preview.problem !== undefined && (
            <Button onPress={repair}>{t("Rescue what's readable", "Zachránit, co jde přečíst")}</Button>
          )}
          <Button tone="main" disabled={!preview.value} onPress={restore}>
            {t("Restore", "Obnovit")}
          </Button>
        </>
      }
    >
      {preview.problem !== undefined && <Problem problem={preview.problem} onRetry={preview.reload} />}
      {preview.value && <p>{contents(preview.value)}</p>}
      {preview.value && (
        <p>
          {t(
            "If you have deleted something since then, its files don't come back",
            "Pokud jste od té doby něco smazali, soubory k tomu se nevrátí",
          )}
          .
        </p>
      )}
      {preview.value && off.length > 0 && (
        <p>
          {t(
            "Switched off until you turn it on again: {0}.",
            "Vypnuté zůstane, dokud to znovu nezapnete: {0}.",
            formatList(off),
          )}
        </p>
      )}
      {!preview.value && !preview.problem && (
        <BusyIndicator small label={t("Checking the backup…", "Kontroluje se záloha…")} />
      )}
    </Dialog>
  );
}

const intervals = [1, 6, 12, 24, 72, 168];
const copies = [3, 7, 14, 30, 100];

/** Returns the offered numbers and the current one, which an earlier version may have stored. */
const numberOptions = (offered: number[], used: number, label: (value: number) => string) =>
  [...new Set([...offered, used])]
    .sort((left, right) => left - right)
    .map((value) => ({ value: String(value), label: label(value) }));

// Changes run one after the other, because the policy is saved as a whole, which can be slow on another disk.
const enqueue = createQueue();

function AutomaticBackups({ answer, newest }: { answer: AsyncValue<Automation>; newest?: Backup }) {
  if (answer.problem !== undefined && !answer.value)
    return <Problem problem={answer.problem} onRetry={answer.reload} />;
  if (!answer.value) return null;
  const { policy, status } = answer.value;
  const lastAt = newest?.createdAt ?? status.lastAt;
  // Calculated here, since the interval may have changed after the answer was loaded.
  const nextAt = (status.lastAt ?? 0) + policy.intervalHours * 3600;
  const times = [
    lastAt && t("Last backup: {0}", "Poslední záloha: {0}", formatAgo(lastAt)),
    nextAt * 1000 > Date.now() && policy.enabled && t("Next backup: {0}", "Další záloha: {0}", formatDateTime(nextAt)),
  ].filter(Boolean);
  const change = (part: Partial<BackupPolicy>) =>
    enqueue(async () => {
      const latest = await workspaceCall("backupPolicy", {});
      answer.set({ ...latest, policy: await workspaceCall("saveBackupPolicy", { ...latest.policy, ...part }) });
    });
  return (
    <Card>
      {status.error !== undefined && <Problem problem={status.error} onRetry={answer.reload} />}
      <Toggle
        label={t("Back up automatically", "Zálohovat automaticky")}
        hint={times.length > 0 ? times.join(" · ") : undefined}
        checked={policy.enabled}
        onChange={(enabled) => change({ enabled })}
      />
      {policy.enabled && (
        <CardRow title={t("How often, and how many to keep", "Jak často a kolik")}>
          <Select
            label={t("Interval", "Interval")}
            value={String(policy.intervalHours)}
            options={numberOptions(intervals, policy.intervalHours, (hours) =>
              formatNumber(hours, { style: "unit", unit: "hour", unitDisplay: "long" }),
            )}
            onChange={(hours) => change({ intervalHours: Number(hours) })}
          />
          <Select
            label={t("Copies to keep", "Kolik kopií ponechat")}
            value={String(policy.keep)}
            options={numberOptions(copies, policy.keep, (keep) =>
              counted(keep, ["{0} copy", "{0} copies"], ["{0} kopie", "{0} kopie", "{0} kopií"]),
            )}
            onChange={(keep) => change({ keep: Number(keep) })}
          />
        </CardRow>
      )}
    </Card>
  );
}

function Copies({ backups, onChosen }: { backups: AsyncValue<Backup[]>; onChosen: (backup: Backup) => void }) {
  const safetyBackup = localStorage.getItem(safetyBackupKey);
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
            <CardRow
              key={backup.filename}
              title={formatBackupTime(backup)}
              detail={
                backup.filename === safetyBackup
                  ? t("What you had before you went back", "Co jste měli, než jste se vrátili")
                  : formatBytes(backup.bytes)
              }
            >
              <Button size="small" onPress={() => onChosen(backup)}>
                {t("Restore", "Obnovit")}…
              </Button>
            </CardRow>
          ))}
          {backups.value.length === 0 && (
            <CardRow
              title={t("No copies yet", "Zatím žádné kopie")}
              detail={t(
                "Create the first one now; it only takes a moment.",
                "Vytvořte si první, zabere to jen chvilku.",
              )}
            />
          )}
        </Card>
      )}
    </Section>
  );
}

function MakePortableCopy({ onClose }: { onClose: () => void }) {
  const [password, setPassword] = useState("");
  const [again, setAgain] = useState("");
  const [problem, setProblem] = useState<unknown>();
  const minPasswordLength = 10;
  const make = async () => {
    setProblem(undefined);
    const path = await call("choose_file", { purpose: "folder" });
    if (path === null) return;
    try {
      const payload = { path, password };
      const made = (await call("portable_backup", { action: "export", payload })) as { path: string };
      notify(t("Saved as {0}", "Uloženo jako {0}", made.path.split("/").at(-1)!), {
        label: t("Show", "Zobrazit"),
        run: () => call("reveal_file", { path: made.path }),
      });
      onClose();
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <Dialog
      title={t("Create a password-protected copy", "Vytvořit kopii s heslem")}
      lead={t(
        "Anyone with the file and the password can open everything in it. Without the password nobody can, not even you.",
        "Kdo má soubor a heslo, otevře vše, co v něm je. Bez hesla to nedokáže nikdo, ani vy.",
      )}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" disabled={[...password].length < minPasswordLength || password !== again} onPress={make}>
            {t("Choose a folder", "Vybrat složku")}…
          </Button>
        </>
      }
    >
      <TextField
        label={t("Password", "Heslo")}
        hint={t("At least 10 characters", "Alespoň 10 znaků")}
        type="password"
        value={password}
        onChange={setPassword}
      />
      <TextField
        label={t("Repeat the password", "Heslo znovu")}
        problem={
          again && !password.startsWith(again) ? t("The passwords don't match", "Hesla se neshodují") : undefined
        }
        type="password"
        value={again}
        onChange={setAgain}
      />
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}

function PortableCopies({ backups, onChosen }: { backups: AsyncValue<Backup[]>; onChosen: (backup?: Backup) => void }) {
  const [open, setOpen] = useState<"make" | "take">();
  const close = () => setOpen(undefined);
  const showImported = async (name: string) => {
    const list = await workspaceCall("backups", {});
    backups.set(list);
    onChosen(list.find(({ filename }) => filename === name));
    notify(t("The copy is in the list above", "Kopie je v seznamu výše"));
  };
  return (
    <Section
      title={t("For another computer", "Pro jiný počítač")}
      lead={t(
        "The copies above only open with the key on this computer. If it's ever lost, only a password-protected copy can bring your work back: keep one somewhere else.",
        "Kopie výše se otevřou jen klíčem z tohoto počítače. Kdyby se ztratil, vrátí vám práci jedině kopie s heslem: jednu si uložte jinam.",
      )}
    >
      <Card>
        <CardRow
          title={t("Password-protected copy", "Kopie s heslem")}
          detail={t(
            "It holds your chats, agents and settings, but no photos, videos or attached files.",
            "Jsou v ní chaty, agenti a nastavení, ale ne fotky, videa a přiložené soubory.",
          )}
        >
          <Button onPress={() => setOpen("take")}>{t("Open one", "Otevřít")}…</Button>
          <Button tone="main" onPress={() => setOpen("make")}>
            {t("Create one", "Vytvořit")}…
          </Button>
        </CardRow>
      </Card>
      {open === "make" && <MakePortableCopy onClose={close} />}
      {open === "take" && <OpenPortableCopy onClose={close} onDone={showImported} />}
    </Section>
  );
}

export default function Backups() {
  const automation = useAsync(() => workspaceCall("backupPolicy", {}), []);
  const backups = useAsync(() => workspaceCall("backups", {}), []);
  const [chosen, setChosen] = useState<Backup>();
  useMinuteTick();
  useEffect(() => {
    const time = sessionStorage.getItem(restoredTimeKey);
    sessionStorage.removeItem(restoredTimeKey);
    if (time) notify(t("Everything is as it was on {0}", "Vše je zase jako {0}", time));
  }, []);
  return (
    <Page title={t("Backups", "Zálohy")}>
      <Section
        title={t("Automatic backups", "Automatické zálohy")}
        lead={t(
          "Copies of your chats, agents and settings, kept on this computer.",
          "Kopie vašich chatů, agentů a nastavení, uložené na tomto počítači.",
        )}
      >
        <AutomaticBackups answer={automation} newest={backups.value?.[0]} />
      </Section>
      <Copies backups={backups} onChosen={setChosen} />
      <PortableCopies backups={backups} onChosen={setChosen} />
      {chosen && <RestoreDialog backup={chosen} onClose={() => setChosen(undefined)} onRepaired={backups.reload} />}
    </Page>
  );
}
