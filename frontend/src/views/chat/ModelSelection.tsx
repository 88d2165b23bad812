import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Select } from "../../components/Menu";
import { t } from "../../texts";
import { ModelChoice } from "../accounts/ModelChoice";
import { effortOptions, nameOfRoute } from "../accounts/models";
import type { ChatChoice } from "./sendMessage";

interface Props {
  choice: ChatChoice;
  agent: Agent | undefined;
  onChange: (choice: ChatChoice) => unknown;
}

/** Selects the model and the effort for a chat. The buttons show the current values. */
export function ModelSelection({ choice, agent, onChange }: Props) {
  const accounts = useWorkspace(({ accounts }) => accounts);
  const ofAgent = agent && nameOfRoute(accounts, agent);
  const effort = t("Effort", "Úsilí");
  return (
    <>
      <ModelChoice
        bare
        accounts={accounts.filter(({ id, status }) => status === "connected" || id === choice.accountId)}
        chosen={choice}
        automatic={
          ofAgent
            ? { label: t("Default for {0}", "Výchozí pro {0}", agent.name), hint: ofAgent, whenChosen: ofAgent }
            : { label: t("Automatic", "Automaticky") }
        }
        onChange={(route) => onChange({ ...choice, ...route })}
      />
      <Select
        bare
        label={effort}
        value={choice.effort ?? ""}
        options={effortOptions().map((option) => (option.value ? option : { ...option, whenChosen: effort }))}
        onChange={(effort) => onChange({ ...choice, effort })}
      />
    </>
  );
}
