import { useState } from "react";
import { type SkillProposal, useSkillProposals } from "../../bridge/proposals";
import type { Setting, Task } from "../../bridge/records";
import { refreshWorkspace, saveRecord, useWorkspace } from "../../bridge/workspace";
import { QuestionCard } from "../../components/QuestionCard";
import { Problem } from "../../components/Page";
import { PlainText } from "../../components/PlainText";
import { truncate, t } from "../../texts/index";
import { acceptProposal, cardAction } from "../projects/card";
import { ProposedSchedule, type ScheduleProposal } from "./ProposedSchedule";

interface CardProposal extends Setting {
  section: keyof typeof sections;
  text: string;
  replace: boolean;
  agentName: string;
  projectId: string;
}

const sections = {
  about: () => t("What the project is about", "O čem projekt je"),
  decisions: () => t("Decisions", "Rozhodnutí"),
  now: () => t("What is going on now", "Co se děje teď"),
  brand: () => t("How it presents itself", "Jak se projekt prezentuje"),
};

/** Asks whether an agent may learn a skill. After approval, it follows the steps from its next run on. */
export function SkillQuestion({ proposal }: { proposal: SkillProposal }) {
  const decide = (status: SkillProposal["status"]) => saveRecord("settings", { ...proposal, status });
  return (
    <QuestionCard
      title={t("{0} would like to learn: {1}", "{0} se chce naučit: {1}", truncate(proposal.agentName), proposal.name)}
      answers={[
        { label: t("Let it learn this", "Naučit"), tone: "agent", onPress: () => decide("approved") },
        { label: t("No", "Ne"), onPress: () => decide("rejected") },
      ]}
    >
      <PlainText text={proposal.description} />
      <PlainText text={proposal.instructions} />
    </QuestionCard>
  );
}

function CardQuestion({ proposal }: { proposal: CardProposal }) {
  const [problem, setProblem] = useState<unknown>();
  const project = useWorkspace(({ projects }) => projects.find(({ id }) => id === proposal.projectId)?.name);
  const place = [project, sections[proposal.section]()].filter(Boolean).join(" › ");
  const decide = async (work: () => Promise<unknown>) => {
    try {
      await work();
    } catch (failure) {
      setProblem(failure);
    }
    await refreshWorkspace(); // also removes what was decided elsewhere
  };
  return (
    <QuestionCard
      title={t(
        "{0} suggests a change to the project card",
        "{0} navrhuje změnu karty projektu",
        truncate(proposal.agentName),
      )}
      about={place}
      answers={[
        {
          label: proposal.replace ? t("Replace it", "Nahradit") : t("Add it", "Přidat"),
          tone: "agent",
          onPress: () => decide(() => acceptProposal(proposal)),
        },
        { label: t("No", "Ne"), onPress: () => decide(() => cardAction("dismiss", { id: proposal.id })) },
      ]}
    >
      <p>{place}</p>
      <PlainText text={proposal.text} />
      {problem !== undefined && <Problem problem={problem} />}
    </QuestionCard>
  );
}

/** Lasting changes that the run's agent proposes. None applies before the user approves it. */
export function Proposals({ task }: { task: Task }) {
  const skills = useSkillProposals("pending").filter(({ runId }) => runId === task.id);
  const cards = useWorkspace(({ settings }) =>
    settings.filter(({ id }) => task.cardProposals?.includes(id)),
  ) as CardProposal[];
  const schedules = useWorkspace(({ settings }) =>
    settings.filter(({ id }) => task.scheduleProposals?.includes(id)),
  ) as ScheduleProposal[];
  return (
    <>
      {schedules.map((proposal) => (
        <ProposedSchedule key={proposal.id} proposal={proposal} />
      ))}
      {skills.map((proposal) => (
        <SkillQuestion key={proposal.id} proposal={proposal} />
      ))}
      {cards.map((proposal) => (
        <CardQuestion key={proposal.id} proposal={proposal} />
      ))}
    </>
  );
}
