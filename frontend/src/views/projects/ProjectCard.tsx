import { useState } from "react";
import { hasUnsaved, useUnsaved } from "../../bridge/drafts";
import type { Setting } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { TextArea } from "../../components/Field";
import { Card as Surface, Problem, Section } from "../../components/Page";
import { markInvisible } from "../../components/invisibleCharacters";
import { t } from "../../texts";
import { type CardSection, type CardTexts, acceptProposal, cardAction, draftKeyOf, unsavedCard } from "./card";
import css from "./projects.module.css";

interface Proposal extends Setting {
  projectId: string;
  section: CardSection;
  text: string;
  replace: boolean;
  agentName: string | null;
}

const cardSections = (): { part: CardSection; label: string; hint: string }[] => [
  {
    part: "about",
    label: t("What the project is about", "O čem projekt je"),
    hint: t("Who it's for, and why.", "Pro koho a k čemu."),
  },
  {
    part: "decisions",
    label: t("Decisions", "Rozhodnutí"),
    hint: t("What's settled and shouldn't be questioned again.", "Co je dané a na co se už nemá nikdo ptát."),
  },
  {
    part: "now",
    label: t("What is going on now", "Co se děje teď"),
    hint: t("The current step, and what it's waiting for.", "Současný krok a na co se čeká."),
  },
  {
    part: "brand",
    label: t("How it presents itself", "Jak se projekt prezentuje"),
    hint: t("Tone, colours, words to use and to avoid.", "Tón, barvy, slova, která používat a kterým se vyhnout."),
  },
];

function ProposedText({ proposal, onDone }: { proposal: Proposal; onDone: () => Promise<unknown> }) {
  const [text, setText] = useState(markInvisible(proposal.text));
  const part = cardSections().find(({ part }) => part === proposal.section)?.label ?? "";
  const decide = (work: () => Promise<unknown>) => async () => {
    await work();
    await onDone();
  };
  return (
    <div className={css.proposal}>
      <TextArea
        label={t("{0} suggests for “{1}”", "{0} navrhuje do „{1}“", proposal.agentName ?? t("An agent", "Agent"), part)}
        value={text}
        onChange={setText}
      />
      <div>
        <Button size="small" tone="agent" onPress={decide(() => acceptProposal(proposal, text))}>
          {proposal.replace ? t("Replace it", "Nahradit") : t("Add it", "Přidat")}
        </Button>
        <Button size="small" onPress={decide(() => cardAction("dismiss", { id: proposal.id }))}>
          {t("No", "Ne")}
        </Button>
      </div>
    </div>
  );
}

/**
 * Four short texts that every agent reads before it works in the project. Without `whole`, shows only what agents
 * propose for them. Texts that were accepted in chats without a project have no other form, so they are changed and
 * saved here.
 */
export function ProjectCard({ project, whole }: { project: string; whole?: boolean }) {
  const known = useWorkspace(({ settings }) => settings.filter(({ kind }) => kind === "project-card-proposal").length);
  const { value, problem, reload } = useAsync(
    () => cardAction("get", { projectId: project }) as Promise<{ card: CardTexts; proposals: Proposal[] }>,
    [project, known],
  );
  const { draft, change } = useUnsaved<CardTexts>(draftKeyOf(project), value?.card ?? {}, true);
  const isStandalone = !project && cardSections().some(({ part }) => value?.card[part]);
  const refresh = async () => {
    await Promise.all([reload(), refreshWorkspace()]);
  };
  if (problem && !value) return <Problem problem={problem} onRetry={reload} />;
  const save = async () => {
    const unsaved = unsavedCard(project);
    await unsaved.save();
    unsaved.discard();
    await refresh();
  };
  if (!value || (!whole && !isStandalone && value.proposals.length === 0)) return null;
  return (
    <Section
      title={t("Project card", "Karta projektu")}
      lead={
        project
          ? t("Every agent reads it before it works here.", "Každý agent si ji přečte, než tu začne pracovat.")
          : t("Agents read it in chats without a project.", "Agenti ji čtou v chatech bez projektu.")
      }
      actions={
        isStandalone && (
          <Button size="small" disabled={!hasUnsaved(draftKeyOf(project))} onPress={save}>
            {t("Save", "Uložit")}
          </Button>
        )
      }
    >
      {value.proposals.length > 0 && (
        <Surface>
          {value.proposals.map((proposal) => (
            <ProposedText key={proposal.id} proposal={proposal} onDone={refresh} />
          ))}
        </Surface>
      )}
      {(whole || isStandalone) && (
        <div className={css.card}>
          {cardSections().map(({ part, label, hint }) => (
            <TextArea
              key={part}
              label={label}
              placeholder={hint}
              maxLength={4000}
              value={draft[part] ?? ""}
              onChange={(text) => change({ [part]: text })}
            />
          ))}
        </div>
      )}
    </Section>
  );
}
