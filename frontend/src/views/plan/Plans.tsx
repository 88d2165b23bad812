import { useEffect, useState } from "react";
import { call } from "../../bridge/call";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import type { ViewProps } from "../../frame/page";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { ListPane, PaneHeader } from "../../components/Pane";
import { Problem } from "../../components/Page";
import { Row } from "../../components/Row";
import { SplitPanes } from "../../components/SplitPanes";
import { counted, t } from "../../texts";
import { Face } from "../chat/Face";
import { AgentPlans } from "./AgentPlans";
import { type Plan, usePlans } from "./plans";
import css from "./plans.module.css";

/** The plans of all agents. `#/plan/plans/AGENT` shows those of one. */
export default function Plans({ rest: [id] }: ViewProps) {
  const agents = useWorkspace(({ agents }) => agents);
  const plans = usePlans(async () => (await call("todo_action", { action: "plans", payload: {} })) as Plan[], [id]);
  const countOf = (agent: string) => plans.value?.filter(({ agentId }) => agentId === agent).length ?? 0;
  // The agent that wrote last comes first.
  const order = plans.value?.map(({ agentId }) => agentId) ?? [];
  const removedAgents = [...new Set(order)]
    .filter((writer) => !agents.some((agent) => agent.id === writer))
    .map((id) => ({ id, name: t("A removed agent", "Odebraný agent") }) as Agent);
  const rank = (agent: string) => (order.includes(agent) ? order.indexOf(agent) : Infinity);
  const shown = [...agents, ...removedAgents].sort((left, right) => rank(left.id) - rank(right.id) || 0);
  const [defaultAgent, setDefaultAgent] = useState<string>();
  const agent = shown.find((one) => one.id === (id ?? defaultAgent)) ?? (id ? undefined : shown[0]);
  // Keeps the selection when another agent writes a plan.
  const shownId = plans.value && agent?.id;
  useEffect(() => setDefaultAgent((before) => before ?? shownId), [shownId]);
  const isRemoved = removedAgents.some((one) => one === agent);
  if (shown.length === 0)
    return (
      <EmptyState
        title={t("Your agents keep the plans", "Plány vedou vaši agenti")}
        action={
          <Button tone="main" onPress={() => navigate("agents", "new")}>
            {t("New agent", "Nový agent")}
          </Button>
        }
      >
        {t(
          "Create an agent first, then ask for a plan in a chat.",
          "Nejdřív vytvořte agenta, pak si v chatu řekněte o plán.",
        )}
      </EmptyState>
    );
  return (
    <SplitPanes
      id="plans"
      label={t("Width of the list", "Šířka seznamu")}
      narrow={id ? "main" : "side"}
      side={
        <ListPane label={t("Agents", "Agenti")} head={<h1 className={css.heading}>{t("Plans", "Plány")}</h1>}>
          {plans.problem !== undefined && <Problem problem={plans.problem} onRetry={plans.reload} />}
          <div className={css.agents}>
            {shown.map((one) => (
              <Row
                key={one.id}
                leading={<Face agent={one} size={32} />}
                title={one.name}
                detail={
                  countOf(one.id) > 0
                    ? counted(countOf(one.id), ["{0} plan", "{0} plans"], ["{0} plán", "{0} plány", "{0} plánů"])
                    : t("No plan yet", "Zatím bez plánu")
                }
                chosen={one.id === agent?.id}
                onPress={() => navigate("plan", "plans", one.id)}
              />
            ))}
          </div>
        </ListPane>
      }
    >
      {agent && (
        <section className={css.page}>
          <PaneHeader
            back={{ label: t("All plans", "Všechny plány"), onPress: () => navigate("plan", "plans") }}
            leading={<Face agent={agent} size={34} />}
            title={agent.name}
            detail={agent.role}
          >
            {!isRemoved && (
              <Button size="small" onPress={() => navigate("chat", "new", agent.id)}>
                {t("New chat", "Nový chat")}
              </Button>
            )}
          </PaneHeader>
          <div>
            <AgentPlans key={agent.id} agent={agent} isRemoved={isRemoved} />
          </div>
        </section>
      )}
    </SplitPanes>
  );
}
