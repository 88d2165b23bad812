import type { Task } from "../bridge/records";
import { useWorkspace } from "../bridge/workspace";
import { t } from "../texts";

/** Why a run has not begun yet: an agent does one thing after the other. */
export function Queued({ task, name }: { task: Task; name: string }) {
  const busy = useWorkspace(({ tasks }) =>
    Object.values(tasks).some(({ status, agentId }) => status === "running" && agentId && agentId === task.agentId),
  );
  return busy
    ? t("Waits until {0} has finished something else…", "Čeká, až {0} dokončí něco jiného…", name)
    : t("Waits for its turn…", "Čeká, až přijde na řadu…");
}
