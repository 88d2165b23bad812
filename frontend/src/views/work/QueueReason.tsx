import type { Task } from "../../bridge/records";
import { useToolRequests } from "../../bridge/waiting";
import { chatOf } from "../../bridge/runs";
import { useWorkspace } from "../../bridge/workspace";
import { linkTo } from "../../frame/route";
import { t } from "../../texts";

/**
 * Explains why a run has not begun, with a link to what it waits for. An agent does one run at a time, and only one
 * agent at a time changes a folder.
 */
export function QueueReason({ task, name }: { task: Task; name: string }) {
  const { ahead, agent } = useWorkspace(({ tasks, agents }) => {
    const running = Object.values(tasks).filter(({ status }) => status === "running");
    const folder = task.executionMode === "work" && task.workingFolderCanonical;
    const ahead =
      running.find(({ agentId }) => agentId && agentId === task.agentId) ??
      running.find((other) => folder && other.executionMode === "work" && other.workingFolderCanonical === folder);
    return { ahead, agent: agents.find(({ id }) => id === ahead?.agentId) };
  });
  const asks = useToolRequests(ahead?.id ?? "").length > 0;
  if (!ahead) return t("Waiting for its turn…", "Čeká, až přijde na řadu…");
  const isHere = chatOf(ahead) === chatOf(task);
  const words = asks
    ? isHere
      ? t("Waiting: {0} needs your approval", "{0} nejdřív potřebuje vaše schválení", agent?.name ?? name)
      : t(
          "Waiting: {0} needs your approval in another chat",
          "{0} nejdřív potřebuje vaše schválení v jiném chatu",
          agent?.name ?? name,
        )
    : agent && ahead.agentId !== task.agentId
      ? t("Waiting for {0} to finish in the same folder…", "Čeká, až {0} dokončí práci ve stejné složce…", agent.name)
      : t("Waiting for {0} to finish something else…", "Čeká, až {0} dokončí něco jiného…", name);
  return isHere ? words : <a href={linkTo("chat", chatOf(ahead))}>{words}</a>;
}
