import { useWorkspace } from "../../bridge/workspace";
import type { Agent } from "../../bridge/records";
import { useAdvanced } from "../../frame/modes";
import { CardRow } from "../../components/Page";
import { ListEditor } from "../../components/ListEditor";
import { Select } from "../../components/Menu";
import { agentOption } from "../../components/options";
import { t } from "../../texts";
import { canJoin } from "../team/team";

interface Props {
  agent: Agent;
  onChange: (change: Partial<Agent>) => void;
}

/** Whether the agent can review answers. It must be read-only and have its own account, which pays for this. */
const canAdvise = ({ permission = "read-only", accountId }: Agent) =>
  permission === "read-only" && !!accountId && accountId !== "auto";

/** Settings for the agents that help this one without being asked each time. */
export function Colleagues({ agent, onChange }: Props) {
  const advanced = useAdvanced();
  const { agents, accounts } = useWorkspace(({ agents, accounts }) => ({ agents, accounts }));
  const others = agents.filter(({ id }) => id !== agent.id);
  const juniors = agent.juniors ?? [];
  if (others.length === 0) return null;
  const advisors = others.filter((one) => canAdvise(one) || one.id === agent.advisorId);
  return (
    <>
      {(advanced || advisors.length > 0) && (
        <CardRow
          title={t("Who checks its answers", "Kdo kontroluje jeho odpovědi")}
          detail={
            advisors.length > 0
              ? t(
                  "This agent reads every answer and says in the chat what is wrong or missing.",
                  "Tento agent si přečte každou odpověď a v chatu řekne, co je špatně nebo chybí.",
                )
              : t(
                  "For this you need a second agent that only answers and has an account of its own.",
                  "K tomu je potřeba druhý agent, který jen odpovídá a má vybraný vlastní účet.",
                )
          }
        >
          {advisors.length > 0 && (
            <Select
              label={t("Who checks its answers", "Kdo kontroluje jeho odpovědi")}
              value={agent.advisorId ?? ""}
              options={[{ value: "", label: t("Nobody", "Nikdo") }, ...advisors.map(agentOption)]}
              onChange={(advisorId) => onChange({ advisorId })}
            />
          )}
        </CardRow>
      )}
      {(advanced || juniors.length > 0) && (
        <ListEditor
          title={t("Its team", "Jeho tým")}
          detail={t(
            "When you send it a message with a team, these agents are chosen already.",
            "Když mu pošlete zprávu s týmem, budou tihle agenti už vybraní.",
          )}
          maxCount={3}
          chosen={others.filter(({ id }) => juniors.includes(id)).map(agentOption)}
          others={others.filter((one) => !juniors.includes(one.id) && canJoin(one, agent, accounts)).map(agentOption)}
          onChange={(juniors) => onChange({ juniors })}
        />
      )}
    </>
  );
}
