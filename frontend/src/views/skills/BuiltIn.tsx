import { changeAgent, useWorkspace } from "../../bridge/workspace";
import type { Agent } from "../../bridge/records";
import { methodOf } from "../../bridge/methods";
import { Markdown } from "../../parts/Markdown";
import { t } from "../../texts";
import { Given } from "./Given";
import type { BuiltInSkill } from "./setup";
import css from "./skills.module.css";

/** A skill that comes with the app. */
export function BuiltIn({ skill }: { skill: BuiltInSkill }) {
  const agents = useWorkspace(({ agents }) => agents);
  const accounts = useWorkspace(({ accounts }) => accounts);
  const has = ({ tavrelSkills }: Agent) => tavrelSkills?.includes(skill.name) ?? false;
  // Services with an API key only answer and can't read skills.
  const canRead = ({ accountId }: Agent) =>
    accounts.some(
      (account) => (!accountId || accountId === "auto" || accountId === account.id) && methodOf(account).agent,
    );
  const save = ({ id }: Agent, given: string[]) =>
    changeAgent(id, ({ tavrelSkills }) => ({
      tavrelSkills: [...(tavrelSkills ?? []).filter((name) => name !== skill.name), ...given],
    }));
  return (
    <>
      <Given
        holders={agents.filter(has).map((agent) => ({
          agent,
          takeAway: () => save(agent, []),
        }))}
        others={agents.filter((agent) => !has(agent) && canRead(agent))}
        nobody={t("You don't have an agent that can use it yet.", "Zatím nemáte agenta, který by ji mohl použít.")}
        what={() => t("It reads this when a task calls for it.", "Přečte si to, když to úkol vyžaduje.")}
        onGive={(agent) => save(agent, [skill.name])}
      />
      <article className={css.text}>
        <Markdown text={skill.text.replace(/^---\n[^]*?\n---\n/, "")} />
      </article>
    </>
  );
}
