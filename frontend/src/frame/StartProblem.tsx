import { useState } from "react";
import { call } from "../bridge/call";
import type { StartupStatus } from "../bridge/commands";
import { useAsync } from "../bridge/useAsync";
import { Button } from "../components/Button";
import { EmptyState } from "../components/EmptyState";
import { OpenPortableCopy } from "../components/PortableCopy";
import { Problem } from "../components/Page";
import { Progress } from "../components/Progress";
import { formatDateTime, t } from "../texts";
import { explain } from "../texts/problems";
import css from "./Frame.module.css";
import { type RepairResult, describeRepair } from "./RepairNotice";

/** Cause of the problem, and what can help. */
interface Findings {
  cause: "damaged" | "key" | "newer" | "foreign" | "missing" | "read-only" | "full" | "none";
  repair: boolean;
  copies: number;
  /** Path at which the key file has to be. Set if the key is missing. */
  keyFile?: string;
}

const restart = () => call("db_health", { action: "restart" });

/**
 * Whether the strict repair has failed because it would lose records. Its message names a database table, which tells
 * the user nothing.
 */
const isAboutRecords = (problem: unknown) =>
  problem instanceof Error && problem.message.startsWith("Cannot fully read ");

const unreadableRecordsText = () =>
  t(
    "Some records can't be read. Tavrel can rescue all the others and look for these in your backups.",
    "Některé záznamy nejdou přečíst. Tavrel může zachránit všechny ostatní a tyto hledat v zálohách.",
  );

function RepairOptions({ findings }: { findings: Findings }) {
  const [step, setStep] = useState<"ask" | "working" | "portable">("ask");
  const [ready, setReady] = useState<string>();
  const [problem, setProblem] = useState<unknown>();
  const [canSalvage, setCanSalvage] = useState(false);
  const attempt = async (work: () => Promise<string>, onFailure?: () => void) => {
    setStep("working");
    setProblem(undefined);
    try {
      setReady(await work());
    } catch (failure) {
      setProblem(failure);
      onFailure?.();
    }
    setStep("ask");
  };
  const repair = (salvage: boolean) =>
    attempt(
      async () => describeRepair((await call("db_health", { action: "repair", salvage })) as RepairResult),
      () => setCanSalvage(!salvage),
    );
  const restoreBackup = (filename?: string) =>
    attempt(async () => {
      const { createdAt } = (await call("db_health", { action: "restoreLatest", filename })) as { createdAt: number };
      const ready = t("The backup of {0} is ready.", "Záloha z {0} je připravená.", formatDateTime(createdAt));
      return `${ready} ${t(
        "Channels, mailboxes and phones stay switched off until you turn them on again.",
        "Kanály, poštovní schránky a telefony zůstanou vypnuté, dokud je znovu nezapnete.",
      )}`;
    });
  if (step === "working") return <Progress label={t("Preparing a repaired copy", "Připravuje se opravená kopie")} />;
  if (ready !== undefined)
    return (
      <>
        <p className={css.note}>{ready}</p>
        <Button tone="main" size="large" onPress={restart}>
          {t("Restart with the repaired copy", "Restartovat s opravenou kopií")}
        </Button>
      </>
    );
  return (
    <>
      {problem !== undefined && (
        <div className={css.note}>
          <Problem problem={isAboutRecords(problem) ? unreadableRecordsText() : problem} />
        </div>
      )}
      {findings.repair && (
        <Button tone="main" size="large" onPress={() => repair(canSalvage)}>
          {canSalvage ? t("Rescue everything readable", "Zachránit vše, co jde přečíst") : t("Repair", "Opravit")}
        </Button>
      )}
      {findings.copies > 0 && findings.cause !== "key" && (
        <Button tone={findings.repair ? undefined : "main"} size="large" onPress={() => restoreBackup()}>
          {t("Use the newest backup", "Použít nejnovější zálohu")}
        </Button>
      )}
      {findings.cause === "key" && (
        <Button tone="main" size="large" onPress={restart}>
          {t("Restart Tavrel", "Restartovat Tavrel")}
        </Button>
      )}
      <Button size="large" onPress={() => setStep("portable")}>
        {t("Use a password-protected copy", "Použít kopii s heslem")}…
      </Button>
      {step === "portable" && <OpenPortableCopy onClose={() => setStep("ask")} onDone={restoreBackup} />}
    </>
  );
}

function title({ locked, redirected }: StartupStatus) {
  if (locked) return t("Tavrel is already open", "Tavrel už je otevřený");
  if (redirected !== null) return t("This is another copy of your data", "Toto je jiná kopie vašich dat");
  return t("Your workspace did not open", "Váš pracovní prostor se neotevřel");
}

function explanation(findings: Findings | undefined, error: string | null) {
  if (findings?.cause === "key")
    return t(
      "The key to your data is missing from this computer. Nothing was deleted: put the key file back at {0} and restart Tavrel, or use a password-protected copy.",
      "Na tomto počítači chybí klíč k vašim datům. Nic se nesmazalo: vraťte jeho soubor na místo {0} a restartujte Tavrel, nebo použijte kopii s heslem.",
      findings.keyFile ?? "",
    );
  if (findings?.cause === "full")
    return t(
      "The disk is full, so your workspace can't be opened. Nothing was lost: free some space, then restart Tavrel.",
      "Disk je plný, proto nejde váš pracovní prostor otevřít. Nic se neztratilo: uvolněte místo a restartujte Tavrel.",
    );
  const message = explain(error);
  return findings?.repair
    ? `${message} ${t("Tavrel can repair a copy and keeps the original.", "Tavrel může opravit kopii a originál zachová.")}`
    : message;
}

/** Shown instead of everything else while the workspace can't be used. */
export function StartProblem({ status }: { status: StartupStatus }) {
  const health = useAsync(async () => {
    if (status.locked || status.redirected !== null) return undefined;
    const found = (await call("db_health", { action: "examine" })) as Findings;
    return status.recoverable || found.cause === "full" ? found : undefined;
  }, [status]);
  const findings = health.value;
  // Neither a repair nor a backup helps with a newer workspace, a read-only one or a full disk.
  const canRecover = findings && !["newer", "read-only", "full"].includes(findings.cause);
  const isExamined = !status.recoverable || findings !== undefined || health.problem !== undefined;
  return (
    <main className={css.frame}>
      <div className={css.whole}>
        <EmptyState
          title={title(status)}
          action={
            isExamined &&
            (canRecover ? (
              <RepairOptions findings={findings} />
            ) : (
              <Button tone="main" size="large" onPress={restart}>
                {t("Restart Tavrel", "Restartovat Tavrel")}
              </Button>
            ))
          }
        >
          {explanation(findings, status.error)}
        </EmptyState>
      </div>
    </main>
  );
}
