import { type SkillProposal, useSkillProposals } from "../../bridge/proposals";
import { saveRecord, useWorkspace } from "../../bridge/workspace";
import { prepareMessage } from "../../frame/newMessage";
import { Button } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { Card, CardRow, Page, Section } from "../../components/Page";
import { PlainText } from "../../components/PlainText";
import { notify, report } from "../../components/Toast";
import { t } from "../../texts/index";
import { Face } from "../chat/Face";
import { SkillQuestion } from "./Proposals";
import css from "./runResults.module.css";

function LearnedSkill({ skill }: { skill: SkillProposal }) {
  const agent = useWorkspace(({ agents }) => agents.find(({ id }) => id === skill.agentId));
  const remove = async () => {
    await saveRecord("settings", { ...skill, status: "rejected" });
    notify(t("“{0}” was deleted", "„{0}“ je smazaný", skill.name), {
      label: t("Restore it", "Vrátit"),
      run: () => saveRecord("settings", skill).catch(report),
    });
  };
  return (
    <div>
      <CardRow
        leading={<Face agent={agent} size={32} />}
        title={skill.name}
        detail={[agent?.name ?? skill.agentName, skill.description].filter(Boolean).join(" · ")}
      >
        <Button size="small" aria-label={t("Forget {0}", "Zapomenout: {0}", skill.name)} onPress={remove}>
          {t("Forget", "Zapomenout")}
        </Button>
      </CardRow>
      <details className={css.steps}>
        <summary>{t("The steps", "Postup")}</summary>
        <PlainText text={skill.instructions} />
      </details>
    </div>
  );
}

/** Skills that agents have learned from the user, and those that they would like to learn. */
export default function LearnedSkills() {
  const proposed = useSkillProposals("pending");
  const known = useSkillProposals("approved");
  const agent = useWorkspace(({ agents }) => agents[0]);
  if (proposed.length + known.length === 0)
    return (
      <EmptyState
        title={t("No agent has learned anything yet", "Nikdo se zatím nic nenaučil")}
        action={
          agent && (
            <Button
              tone="main"
              onPress={() => prepareMessage(t("Learn how I do this: ", "Nauč se, jak to dělám: "), agent.id)}
            >
              {t("Teach an agent something", "Něco agenta naučit")}
            </Button>
          )
        }
      >
        {t(
          "In a chat, tell an agent to learn how you do something. It writes down the steps and asks you here whether they're right.",
          "Řekněte agentovi v chatu, ať se naučí, jak něco děláte. Zapíše si postup a tady se zeptá, jestli je správný.",
        )}
      </EmptyState>
    );
  return (
    <Page wide title={t("Learned skills", "Naučené dovednosti")}>
      {proposed.length > 0 && (
        <Section title={t("Waiting for you", "Čeká na vás")}>
          {proposed.map((proposal) => (
            <SkillQuestion key={proposal.id} proposal={proposal} />
          ))}
        </Section>
      )}
      {known.length > 0 && (
        <Section title={t("What agents follow", "Čím se agenti řídí")}>
          <Card>
            {known.map((skill) => (
              <LearnedSkill key={skill.id} skill={skill} />
            ))}
          </Card>
        </Section>
      )}
    </Page>
  );
}
