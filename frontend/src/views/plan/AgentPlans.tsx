import { Plus } from "lucide-react";
import { useState } from "react";
import type { Agent } from "../../bridge/records";
import { useAnswer } from "../../bridge/useAnswer";
import { Button } from "../../parts/Button";
import { Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { Row } from "../../parts/Row";
import { formatAgo, t } from "../../texts";
import { PlanForm, PlanText } from "./PlanText";
import { type Plan, listPlans } from "./plans";
import css from "./plans.module.css";

/** The plans of one agent, and the one that is read. `ended` changes when the agent may have written again. */
export function AgentPlans({ agent, first, ended }: { agent: Agent; first?: string; ended?: unknown }) {
  const plans = useAnswer(() => listPlans(agent.id), [agent.id, ended]);
  const [chosen, setChosen] = useState(first);
  const [writing, setWriting] = useState(false);
  if (plans.problem !== undefined && !plans.value) return <Problem problem={plans.problem} onRetry={plans.reload} />;
  if (!plans.value) return <Working label={t("Opening the plans…", "Otevírají se plány…")} />;
  const all = plans.value;
  const plan = all.find(({ id, title }) => id === chosen || title === chosen) ?? all[0];
  const show = async (saved: Plan) => {
    setChosen(saved.id);
    setWriting(false);
    await plans.reload();
  };
  const write = (
    <Button size="small" icon={Plus} onPress={() => setWriting(true)}>
      {t("New plan", "Nový plán")}
    </Button>
  );
  if (writing)
    return (
      <PlanForm plan={{ agentId: agent.id, title: "", text: "" }} onSaved={show} onCancel={() => setWriting(false)} />
    );
  if (!plan)
    return (
      <div className={css.none}>
        <p>
          {t(
            "{0} has no plans yet. Ask for one in the chat, such as a launch plan, or write it yourself.",
            "{0} zatím nemá žádný plán. Řekněte si o něj v chatu, třeba o plán pro uvedení novinky, nebo ho napište sami.",
            agent.name,
          )}
        </p>
        {write}
      </div>
    );
  return (
    <div className={css.plans}>
      <nav aria-label={t("Plans", "Plány")}>
        {all.map((one) => (
          <Row
            key={one.id}
            title={one.title}
            detail={formatAgo(one.updatedAt)}
            chosen={one === plan}
            onPress={() => setChosen(one.id)}
          />
        ))}
        {write}
      </nav>
      <PlanText key={plan.id} plan={plan} name={agent.name} onChange={show} onRemoved={plans.reload} />
    </div>
  );
}
