import type { Task } from "../bridge/records";
import { useWorkspace } from "../bridge/workspace";
import { t } from "../texts";

/** Why a run has not begun yet: an agent does one thing after the other. */
export function Queued({ task, name }: { task: Task; name: string }) {
  const busy = useWorkspace(({ tasks }) =>
    Object.values(tasks).some(({ status, agentId }) => status === "running" && agentId && agentId === task.agentId),
  );
  return busy
    ? t("Waiting for {0} to finish something else…", "Čeká, až {0} dokončí něco jiného…", name)
    : t("Waiting for its turn…", "Čeká, až přijde na řadu…");
}
