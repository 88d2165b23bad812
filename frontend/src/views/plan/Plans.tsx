import { useEffect, useState } from "react";
import { call } from "../../bridge/call";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import type { ViewProps } from "../../frame/page";
import { go } from "../../frame/place";
import { Button } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { ListPane, PaneHead } from "../../parts/Pane";
import { Problem } from "../../parts/Page";
import { Row } from "../../parts/Row";
import { SplitPanes } from "../../parts/SplitPanes";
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
  const gone = [...new Set(order)]
    .filter((writer) => !agents.some((agent) => agent.id === writer))
    .map((id) => ({ id, name: t("A removed agent", "Odebraný agent") }) as Agent);
  const place = (agent: string) => (order.includes(agent) ? order.indexOf(agent) : Infinity);
  const shown = [...agents, ...gone].sort((left, right) => place(left.id) - place(right.id) || 0);
  const [first, setFirst] = useState<string>();
  const agent = shown.find((one) => one.id === (id ?? first)) ?? (id ? undefined : shown[0]);
  // Keeps the selection when another agent writes a plan.
  const found = plans.value && agent?.id;
  useEffect(() => setFirst((before) => before ?? found), [found]);
  const isGone = gone.some((one) => one === agent);
  if (shown.length === 0)
    return (
      <Empty
        title={t("Your agents keep the plans", "Plány vedou vaši agenti")}
        action={
          <Button tone="main" onPress={() => go("agents", "new")}>
            {t("New agent", "Nový agent")}
          </Button>
        }
      >
        {t(
          "Create an agent first, then ask for a plan in a chat.",
          "Nejdřív vytvořte agenta, pak si v chatu řekněte o plán.",
        )}
      </Empty>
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
                onPress={() => go("plan", "plans", one.id)}
              />
            ))}
          </div>
        </ListPane>
      }
    >
      {agent && (
        <section className={css.page}>
          <PaneHead
            back={{ label: t("All plans", "Všechny plány"), onPress: () => go("plan", "plans") }}
            leading={<Face agent={agent} size={34} />}
            title={agent.name}
            detail={agent.role}
          >
            {!isGone && (
              <Button size="small" onPress={() => go("chat", "new", agent.id)}>
                {t("New chat", "Nový chat")}
              </Button>
            )}
          </PaneHead>
          <div>
            <AgentPlans key={agent.id} agent={agent} gone={isGone} />
          </div>
        </section>
      )}
    </SplitPanes>
  );
}
