import type { ReactNode } from "react";
import { refreshWorkspace, useWorkspace } from "../bridge/workspace";
import { Button } from "../components/Button";
import { EmptyState } from "../components/EmptyState";
import { BusyIndicator } from "../components/Progress";
import { t } from "../texts";
import { explain } from "../texts/problems";

/** Shows a view once the workspace is loaded, so that no view has to check that. */
export function WorkspaceGate({ children }: { children: ReactNode }) {
  const { state, error } = useWorkspace(({ state, error }) => ({ state, error }));
  if (state === "ready") return children;
  if (state === "loading")
    return <BusyIndicator label={t("Opening your workspace…", "Otevírá se váš pracovní prostor…")} />;
  return (
    <EmptyState
      title={t("Your workspace can't be reached", "Váš pracovní prostor není dosažitelný")}
      action={
        <Button tone="main" onPress={refreshWorkspace}>
          {t("Try again", "Zkusit znovu")}
        </Button>
      }
    >
      {explain(error)}
    </EmptyState>
  );
}
