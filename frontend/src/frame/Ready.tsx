import type { ReactNode } from "react";
import { refreshWorkspace, useWorkspace } from "../bridge/workspace";
import { Button } from "../parts/Button";
import { Empty } from "../parts/Empty";
import { Working } from "../parts/Progress";
import { t } from "../texts";
import { explain } from "../texts/problems";

/** Shows a view once the workspace is loaded, so that no view has to check that. */
export function Ready({ children }: { children: ReactNode }) {
  const { state, error } = useWorkspace(({ state, error }) => ({ state, error }));
  if (state === "ready") return children;
  if (state === "loading") return <Working label={t("Opening your workspace…", "Otevírá se váš pracovní prostor…")} />;
  return (
    <Empty
      title={t("Your workspace can't be reached", "Váš pracovní prostor není dosažitelný")}
      action={
        <Button tone="main" onPress={refreshWorkspace}>
          {t("Try again", "Zkusit znovu")}
        </Button>
      }
    >
      {explain(error)}
    </Empty>
  );
}
