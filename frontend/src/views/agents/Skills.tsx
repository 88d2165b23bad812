import { BookOpen } from "lucide-react";
import { useSkillProposals } from "../../bridge/proposals";
import type { Account, Agent } from "../../bridge/records";
import { saveRecord, useWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { Card, CardRow, Section } from "../../components/Page";
import { formatList, truncate, t } from "../../texts";
import { titleOf } from "../skills/titles";
import {
  type Binding,
  accountsWithout,
  replaceWithText,
  isBinding,
  extendToOtherAccounts,
  removeSkill,
  selectedAgent,
} from "../skills/skills";

const namesOf = (accounts: readonly Account[]) => formatList(accounts.map(({ alias }) => truncate(alias)));

interface Props {
  agent: Agent;
  onChange: (change: Partial<Agent>) => void;
}

/** Skills of an agent, with a link to find more. */
export function Skills({ agent, onChange }: Props) {
  const settings = useWorkspace(({ settings }) => settings);
  const accounts = useWorkspace(({ accounts }) => accounts);
  const bindings = settings.filter((row): row is Binding => isBinding(row) && row.agentId === agent.id);
  const packages = bindings.filter(({ mode }) => mode === "native-skill");
  const works = (agent.permission ?? "read-only") !== "read-only";
  const builtIn = agent.tavrelSkills ?? [];
  const learned = useSkillProposals("approved").filter(({ agentId }) => agentId === agent.id);
  // An agent has a binding for each account with which it may work, so names repeat.
  const names = [...new Set(bindings.map(({ name }) => name))];
  return (
    <Section
      title={t("Skills", "Dovednosti")}
      actions={
        <Button
          size="small"
          icon={BookOpen}
          onPress={() => {
            selectedAgent.set(agent.id);
            navigate("agents", "skills");
          }}
        >
          {t("Find skills", "Najít dovednosti")}
        </Button>
      }
    >
      {works && packages.length > 0 && (
        <Card>
          <CardRow
            title={t(
              "Some of its skills are only for agents that just answer",
              "Některé jeho dovednosti jsou pro agenty, kteří jen odpovídají",
            )}
            detail={t(
              "With these it would refuse any task that involves real work. You can give it their text instead.",
              "S nimi by odmítl každý úkol, při kterém má něco dělat. Místo nich může dostat jejich texty.",
            )}
          >
            <Button size="small" tone="main" onPress={() => replaceWithText(packages)}>
              {t("Give it the text", "Dát mu texty")}
            </Button>
          </CardRow>
        </Card>
      )}
      {names.length + builtIn.length + learned.length > 0 ? (
        <Card>
          {builtIn.map((name) => (
            <CardRow key={name} title={titleOf(name)} detail={t("From Tavrel", "Od Tavrelu")}>
              <Button
                size="small"
                aria-label={t("Remove {0}", "Odebrat {0}", titleOf(name))}
                onPress={() => onChange({ tavrelSkills: builtIn.filter((one) => one !== name) })}
              >
                {t("Remove", "Odebrat")}
              </Button>
            </CardRow>
          ))}
          {learned.map((skill) => (
            <CardRow key={skill.id} title={skill.name} detail={t("It has learned this", "Tohle se naučil")}>
              <Button
                size="small"
                aria-label={t("Remove {0}", "Odebrat {0}", skill.name)}
                onPress={() => saveRecord("settings", { ...skill, status: "rejected" })}
              >
                {t("Remove", "Odebrat")}
              </Button>
            </CardRow>
          ))}
          {names.map((name) => {
            const own = bindings.filter((binding) => binding.name === name);
            const without = accountsWithout(own, agent, accounts);
            return (
              <CardRow
                key={name}
                title={name}
                detail={
                  without.length > 0
                    ? t("It can't use this with {0} yet.", "S účtem {0} ji zatím nemůže používat.", namesOf(without))
                    : t("Yours, as you reviewed it", "Vaše, jak jste ji četli")
                }
              >
                {without.length > 0 && (
                  <Button size="small" tone="main" onPress={() => extendToOtherAccounts(own, agent, accounts)}>
                    {t("Allow", "Povolit")}
                  </Button>
                )}
                <Button size="small" aria-label={t("Remove {0}", "Odebrat {0}", name)} onPress={() => removeSkill(own)}>
                  {t("Remove", "Odebrat")}
                </Button>
              </CardRow>
            );
          })}
        </Card>
      ) : (
        <p>
          {t(
            "None yet. A skill teaches it how to do one kind of work well.",
            "Zatím žádné. Dovednost mu řekne, jak se jeden druh práce dělá dobře.",
          )}
        </p>
      )}
    </Section>
  );
}
