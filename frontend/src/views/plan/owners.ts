import { useWorkspace } from "../../bridge/workspace";
import { agentOption } from "../../components/options";
import { t } from "../../texts";

/** Returns the user, the agents and "anyone" as options for who does a task. */
export function useOwners() {
  const agents = useWorkspace(({ agents }) => agents);
  return [
    { value: "user", label: t("Me", "Já") },
    { value: "", label: t("Anyone available", "Kdokoli volný") },
    ...agents.map(agentOption),
  ];
}
