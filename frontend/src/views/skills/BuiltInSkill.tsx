import { changeAgent, useWorkspace } from "../../bridge/workspace";
import type { Agent } from "../../bridge/records";
import { methodOf } from "../../bridge/methods";
import { Markdown } from "../../components/Markdown";
import { t } from "../../texts";
import { SkillHolders } from "./SkillHolders";
import type { BuiltInSkill } from "./skills";
import css from "./skills.module.css";

/** A skill that comes with the app. */
export function BuiltInSkillPage({ skill }: { skill: BuiltInSkill }) {
  const agents = useWorkspace(({ agents }) => agents);
  const accounts = useWorkspace(({ accounts }) => accounts);
  const hasSkill = ({ tavrelSkills }: Agent) => tavrelSkills?.includes(skill.name) ?? false;
  // Services with an API key only answer and can't read skills.
  const supportsSkill = ({ accountId }: Agent) =>
    accounts.some(
      (account) => (!accountId || accountId === "auto" || accountId === account.id) && methodOf(account).agent,
    );
  const save = ({ id }: Agent, given: string[]) =>
    changeAgent(id, ({ tavrelSkills }) => ({
      tavrelSkills: [...(tavrelSkills ?? []).filter((name) => name !== skill.name), ...given],
    }));
  return (
    <>
      <SkillHolders
        holders={agents.filter(hasSkill).map((agent) => ({
          agent,
          remove: () => save(agent, []),
        }))}
        others={agents.filter((agent) => !hasSkill(agent) && supportsSkill(agent))}
        noAgents={t("You don't have an agent that can use it yet.", "Zatím nemáte agenta, který by ji mohl použít.")}
        describeGrant={() => t("It reads this when a task calls for it.", "Přečte si to, když to úkol vyžaduje.")}
        onAssign={(agent) => save(agent, [skill.name])}
      />
      <article className={css.text}>
        <Markdown text={skill.text.replace(/^---\n[^]*?\n---\n/, "")} />
      </article>
    </>
  );
}
