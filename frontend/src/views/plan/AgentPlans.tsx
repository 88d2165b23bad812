import { Plus } from "lucide-react";
import { useEffect, useState } from "react";
import { hasUnsaved } from "../../bridge/drafts";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../parts/Button";
import { Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { Row } from "../../parts/Row";
import { formatAgo, t } from "../../texts";
import { knownOf, onlyAnswering } from "../agents/rights";
import { PlanForm, PlanText } from "./PlanText";
import { type Plan, listPlans, placeOf, usePlans } from "./plans";
import css from "./plans.module.css";

/** The plans of one agent, with the text of the selected one. Plans of a removed agent can't be changed. */
export function AgentPlans({ agent, gone = false }: { agent: Agent; gone?: boolean }) {
  const plans = usePlans(() => listPlans(agent.id), [agent.id]);
  const onlyAnswers = onlyAnswering(agent, useWorkspace(knownOf)).length > 0;
  const [chosen, setChosen] = useState<string>();
  const newPlan = { agentId: agent.id, title: "", text: "" };
  const [writing, setWriting] = useState(hasUnsaved(placeOf(newPlan)));
  const all = plans.value ?? [];
  const plan = all.find(({ id }) => id === chosen) ?? all.find((one) => hasUnsaved(placeOf(one))) ?? all[0];
  // Keeps the selection when the agent writes another plan, which then comes first.
  useEffect(() => setChosen((before) => before ?? plan?.id), [chosen, plan?.id]);
  if (plans.problem !== undefined && !plans.value) return <Problem problem={plans.problem} onRetry={plans.reload} />;
  if (!plans.value) return <Working label={t("Opening the plans…", "Otevírají se plány…")} />;
  const show = async (saved: Plan) => {
    await plans.reload();
    setChosen(saved.id);
    setWriting(false);
  };
  const write = (
    <Button size="small" icon={Plus} onPress={() => setWriting(true)}>
      {t("New plan", "Nový plán")}
    </Button>
  );
  if (writing) return <PlanForm plan={newPlan} onSaved={show} onCancel={() => setWriting(false)} />;
  if (!plan)
    return (
      <div className={css.none}>
        <p>
          {onlyAnswers
            ? t("{0} has no plans yet.", "{0} zatím nemá žádný plán.", agent.name)
            : t(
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
        {!gone && write}
      </nav>
      <PlanText
        key={plan.id}
        plan={plan}
        name={agent.name}
        gone={gone}
        onChange={show}
        onRemoved={() => plans.reload().then(() => setChosen(undefined))}
      />
    </div>
  );
}
