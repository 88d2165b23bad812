import { useWorkspace } from "../../bridge/workspace";
import { Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { t } from "../../texts";
import { refreshWorkspace } from "../../bridge/workspace";
import { Ask } from "./Ask";
import { FirstSteps } from "./FirstSteps";
import css from "./reception.module.css";

export default function Reception() {
  const { state, problem, connected } = useWorkspace(({ state, error, accounts }) => ({
    state,
    problem: error,
    connected: accounts.some(({ status }) => status === "connected"),
  }));
  if (state === "loading") return <Working label={t("Opening your workspace…", "Otevírá se váš pracovní prostor…")} />;
  return (
    <div className={css.reception}>
      {state === "failed" && <Problem problem={problem} onRetry={refreshWorkspace} />}
      {state === "ready" && (connected ? <Ask /> : <FirstSteps />)}
    </div>
  );
}
