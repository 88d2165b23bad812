import { Plus } from "lucide-react";
import { useEffect, useState } from "react";
import { hasUnsaved } from "../../bridge/drafts";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { Row } from "../../components/Row";
import { formatAgo, t } from "../../texts";
import { selectRightsData, answerOnlyAccounts } from "../agents/rights";
import { PlanForm, PlanText } from "./PlanText";
import { type Plan, listPlans, draftKeyOf, usePlans } from "./plans";
import css from "./plans.module.css";

/** The plans of one agent, with the text of the selected one. Plans of a removed agent can't be changed. */
export function AgentPlans({ agent, isRemoved = false }: { agent: Agent; isRemoved?: boolean }) {
  const plans = usePlans(() => listPlans(agent.id), [agent.id]);
  const onlyAnswers = answerOnlyAccounts(agent, useWorkspace(selectRightsData)).length > 0;
  const [chosen, setChosen] = useState<string>();
  const newPlan = { agentId: agent.id, title: "", text: "" };
  const [isWriting, setWriting] = useState(hasUnsaved(draftKeyOf(newPlan)));
  const all = plans.value ?? [];
  const plan = all.find(({ id }) => id === chosen) ?? all.find((one) => hasUnsaved(draftKeyOf(one))) ?? all[0];
  // Keeps the selection when the agent writes another plan, which then comes first.
  useEffect(() => setChosen((before) => before ?? plan?.id), [chosen, plan?.id]);
  if (plans.problem !== undefined && !plans.value) return <Problem problem={plans.problem} onRetry={plans.reload} />;
  if (!plans.value) return <BusyIndicator label={t("Opening the plans…", "Otevírají se plány…")} />;
  const show = async (saved: Plan) => {
    await plans.reload();
    setChosen(saved.id);
    setWriting(false);
  };
  const newPlanButton = (
    <Button size="small" icon={Plus} onPress={() => setWriting(true)}>
      {t("New plan", "Nový plán")}
    </Button>
  );
  if (isWriting) return <PlanForm plan={newPlan} onSaved={show} onCancel={() => setWriting(false)} />;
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
        {newPlanButton}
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
        {!isRemoved && newPlanButton}
      </nav>
      <PlanText
        key={plan.id}
        plan={plan}
        name={agent.name}
        isRemoved={isRemoved}
        onChange={show}
        onRemoved={() => plans.reload().then(() => setChosen(undefined))}
      />
    </div>
  );
}
