import { useState } from "react";
import { call } from "../bridge/call";
import type { StartupStatus } from "../bridge/commands";
import { useAnswer } from "../bridge/useAnswer";
import { Button } from "../parts/Button";
import { Empty } from "../parts/Empty";
import { Problem } from "../parts/Page";
import { Progress } from "../parts/Progress";
import { t } from "../texts";
import { explain } from "../texts/problems";
import css from "./Frame.module.css";

const restart = () => call("db_health", { action: "restart" });

function Mend() {
  const [step, setStep] = useState<"ask" | "working" | "ready">("ask");
  const [problem, setProblem] = useState<unknown>();
  const mend = async (action: "repair" | "restoreLatest") => {
    setStep("working");
    setProblem(undefined);
    try {
      await call("db_health", { action });
      setStep("ready");
    } catch (failure) {
      setProblem(failure);
      setStep("ask");
    }
  };
  if (step === "working") return <Progress label={t("Preparing a mended copy", "Připravuje se opravená kopie")} />;
  if (step === "ready")
    return (
      <Button tone="main" size="large" onPress={restart}>
        {t("Restart with the mended copy", "Restartovat s opravenou kopií")}
      </Button>
    );
  return (
    <>
      {problem !== undefined && <Problem problem={problem} />}
      <Button tone="main" size="large" onPress={() => mend("repair")}>
        {t("Repair", "Opravit")}
      </Button>
      <Button size="large" onPress={() => mend("restoreLatest")}>
        {t("Use the newest backup", "Použít nejnovější zálohu")}
      </Button>
    </>
  );
}

function title({ locked, redirected }: StartupStatus) {
  if (locked) return t("Tavrel is already open", "Tavrel už je otevřený");
  if (redirected !== null) return t("This is another copy of your data", "Toto je jiná kopie vašich dat");
  return t("Your workspace did not open", "Váš pracovní prostor se neotevřel");
}

/** Shown in place of everything else while the workspace can't be used. */
export function StartProblem({ status }: { status: StartupStatus }) {
  // Ways out are only offered when the back end has them.
  const health = useAnswer(() => call("db_health", { action: "status" }), []);
  const ways = status.recoverable ? (
    <Mend />
  ) : (
    <Button tone="main" size="large" onPress={restart}>
      {t("Restart Tavrel", "Restartovat Tavrel")}
    </Button>
  );
  return (
    <main className={css.frame}>
      <div className={css.whole}>
        <Empty title={title(status)} action={health.value !== undefined && ways}>
          {explain(status.error)}
          {health.value !== undefined && status.recoverable && (
            <>
              {" "}
              {t("Tavrel can repair a copy and keeps the original.", "Tavrel může opravit kopii a originál zachová.")}
            </>
          )}
        </Empty>
      </div>
    </main>
  );
}
