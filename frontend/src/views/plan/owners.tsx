import { useWorkspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { Face } from "../chat/Face";

/** Who can have a task. */
export function useOwners() {
  const agents = useWorkspace(({ agents }) => agents);
  return [
    { value: "user", label: t("Me", "Já") },
    { value: "", label: t("Anyone available", "Kdokoli volný") },
    ...agents.map((agent) => ({ value: agent.id, label: agent.name, picture: <Face agent={agent} size={20} /> })),
  ];
}
