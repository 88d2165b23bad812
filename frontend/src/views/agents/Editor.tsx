import { useState } from "react";
import { isPromotionAgent } from "../../bridge/promotion";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { useAdvanced } from "../../frame/modes";
import { useRecordForm } from "../../frame/recordForm";
import { Button } from "../../components/Button";
import { RadioGroup, Toggle } from "../../components/Choice";
import { TextArea, TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Card, CardRow, Page, Section } from "../../components/Page";
import { ListEditor } from "../../components/ListEditor";
import { projectOption } from "../../components/options";
import { describeApprovalScope } from "../../components/toolRequest";
import { t } from "../../texts";
import { ModelChoice } from "../accounts/ModelChoice";
import { effortOptions } from "../accounts/models";
import { Colleagues } from "./Colleagues";
import { FallbackAccounts } from "./FallbackAccounts";
import { AvatarPicker } from "./AvatarPicker";
import { AllowedPrograms } from "./AllowedPrograms";
import { Skills } from "./Skills";
import { Plugins, Tools } from "./Tools";
import { WritingStyleDialog } from "./WritingStyleDialog";
import css from "./agents.module.css";
import { selectRightsData, canLeaveFolder, answerOnlyAccounts, rights } from "./rights";

const historyOptions = (): { value: NonNullable<Agent["historyAccess"]>; label: string }[] => [
  { value: "project", label: t("This project", "Tento projekt") },
  { value: "all", label: t("All chats", "Všechny chaty") },
  { value: "off", label: t("No chats", "Žádné") },
];

const capitalize = (text: string) => text.charAt(0).toLocaleUpperCase() + text.slice(1);

/** Form for all settings of an agent, which are saved together. */
export function Editor({ agent, isNew }: { agent: Agent; isNew: boolean }) {
  const advanced = useAdvanced();
  const { draft, change, problem, setProblem, actions, nameField } = useRecordForm({
    kind: "agents",
    record: agent,
    isNew,
    create: t("Create the agent", "Vytvořit agenta"),
    created: ({ name }) => t("{0} is ready", "{0} může začít", name),
  });
  const projects = useWorkspace(({ projects }) => projects);
  const rightsData = useWorkspace(selectRightsData);
  const { accounts } = rightsData;
  const hasMedia = useWorkspace(({ settings }) => isPromotionAgent(draft, settings));
  const [showsStyleDialog, setShowsStyleDialog] = useState(false);
  const permission = draft.permission ?? "read-only";
  const leaves = canLeaveFolder(permission);
  const hasTools = answerOnlyAccounts(draft, rightsData).length === 0;
  // Migration: agents without a value use the personal setup if they may leave their folder.
  const takesSetup = draft.personalSetup ?? (!isNew && canLeaveFolder(agent.permission));
  const always = draft.alwaysAllow ?? [];
  const own = draft.projects ?? [];

  return (
    <Page title={isNew ? t("New agent", "Nový agent") : agent.name} actions={actions}>
      {problem}
      <div className={css.who}>
        <AvatarPicker face={draft.avatar} onChange={(avatar) => change({ avatar })} onProblem={setProblem} />
        <div>
          {nameField}
          <TextField
            label={t("What it does", "Co dělá")}
            placeholder={t("Writes offers and answers customers", "Píše nabídky a odpovídá zákazníkům")}
            value={draft.role ?? ""}
            onChange={(role) => change({ role })}
          />
        </div>
      </div>
      <Section title={t("How it works", "Jak pracuje")}>
        <TextArea
          label={t("Instructions", "Pokyny")}
          hint={t(
            "Tone, habits, what to watch for. They apply in every chat.",
            "Tón, zvyky, na co dávat pozor. Platí v každém chatu.",
          )}
          value={draft.personality ?? ""}
          onChange={(personality) => change({ personality })}
        />
        <div>
          <Button size="small" onPress={() => setShowsStyleDialog(true)}>
            {t("Write like us", "Psát jako my")}
          </Button>
        </div>
        {showsStyleDialog && (
          <WritingStyleDialog
            onClose={() => setShowsStyleDialog(false)}
            onAccept={(voice) => change({ personality: [draft.personality, voice].filter(Boolean).join("\n\n") })}
          />
        )}
        <div className={css.choices}>
          <ModelChoice
            accounts={accounts}
            chosen={draft}
            automatic={{ label: t("Automatic", "Automaticky") }}
            onChange={change}
          />
          <Select
            showLabel
            label={t("Effort", "Úsilí")}
            value={draft.effort ?? ""}
            options={effortOptions()}
            onChange={(effort) => change({ effort })}
          />
        </div>
        <Card>
          {projects.length > 0 && (
            <ListEditor
              ordered
              title={t("Projects", "Projekty")}
              detail={t(
                "It knows the notes and tasks of these projects. New chats begin in the first one.",
                "Zná poznámky a úkoly těchto projektů. Nové chaty začínají v prvním z nich.",
              )}
              chosen={own.flatMap((id) => projects.filter((project) => project.id === id)).map(projectOption)}
              others={projects.filter(({ id }) => !own.includes(id)).map(projectOption)}
              onChange={(projects) => change({ projects })}
            />
          )}
          <Colleagues agent={draft} onChange={change} />
          <FallbackAccounts
            agent={draft}
            accounts={accounts}
            onChange={(fallbackAccounts) => change({ fallbackAccounts })}
          />
        </Card>
        <TextField
          label={t("What it calls you", "Jak vás oslovuje")}
          value={draft.addressAs ?? ""}
          onChange={(addressAs) => change({ addressAs })}
        />
      </Section>
      <Section title={t("What it's allowed to do", "Co smí")}>
        <RadioGroup
          shape="cards"
          label={t("What it's allowed to do", "Co smí")}
          value={permission}
          options={rights(draft, rightsData)}
          onChange={(permission) => change({ permission })}
        />
        <Card>
          {permission !== "full" && (
            <Toggle
              label={t("Starts without your approval", "Začíná bez vašeho schválení")}
              hint={t(
                "Otherwise you see what it will be told, and approve each request.",
                "Jinak uvidíte, co dostane, a každý požadavek schválíte.",
              )}
              checked={draft.autoApprove ?? false}
              onChange={(autoApprove) => change({ autoApprove })}
            />
          )}
          {permission !== "read-only" && (
            <Toggle
              label={t("Works on a copy of the folder", "Pracuje na kopii složky")}
              hint={
                permission === "full"
                  ? t(
                      "It begins in a copy, but can still reach the original.",
                      "Začíná v kopii, na původní složku ale pořád dosáhne.",
                    )
                  : t(
                      "You review its changes first, then apply or discard them.",
                      "Změny si nejdřív prohlédnete, pak je převezmete nebo zahodíte.",
                    )
              }
              checked={draft.isolated ?? false}
              onChange={(isolated) => change({ isolated })}
            />
          )}
          {leaves && (
            <Toggle
              label={t("Uses your own setup", "Používá vaše vlastní nastavení")}
              hint={t(
                "Your CLAUDE.md or AGENTS.md, plugins, skills and connectors from Claude Code or Codex.",
                "Váš CLAUDE.md nebo AGENTS.md, pluginy, dovednosti a konektory z Claude Code nebo Codexu.",
              )}
              checked={takesSetup}
              onChange={(personalSetup) => change({ personalSetup })}
            />
          )}
          {(hasTools || hasMedia) && (
            <Toggle
              label={t("Works with photos and videos", "Pracuje s fotkami a videi")}
              hint={t(
                "It may use what is in Promotion › Library and makes pictures and videos for posts.",
                "Smí používat, co je v Propagaci › Knihovně, a vyrábí obrázky a videa pro příspěvky.",
              )}
              checked={hasMedia}
              onChange={(promotionKit) => change({ promotionKit })}
            />
          )}
          {hasTools && (
            <CardRow
              title={t("Earlier chats it can search", "Dřívější chaty, ve kterých může hledat")}
              detail={t(
                "It can still learn about the others from notes that agents share.",
                "O ostatních se může dozvědět z poznámek, které agenti sdílejí.",
              )}
            >
              <RadioGroup
                label={t("Earlier chats it can search", "Dřívější chaty, ve kterých může hledat")}
                value={draft.historyAccess ?? "project"}
                options={historyOptions()}
                onChange={(historyAccess) => change({ historyAccess })}
              />
            </CardRow>
          )}
        </Card>
        {leaves && (advanced || Object.values(draft.tools ?? {}).includes(false)) && (
          <Tools agent={draft} onChange={change} />
        )}
        {leaves && takesSetup && (advanced || draft.plugins) && <Plugins agent={draft} onChange={change} />}
        {permission === "ask" && always.length > 0 && (
          <Card>
            <CardRow
              title={t("Always allowed", "Povoleno natrvalo")}
              detail={t(
                "It does this without asking you. If you withdraw a permission, that applies from its next task.",
                "Tohle dělá, aniž se vás ptá. Když povolení vezmete zpět, platí to od jeho dalšího úkolu.",
              )}
            />
            {always.map((tool) => (
              <CardRow key={tool} title={capitalize(describeApprovalScope(tool))}>
                <Button
                  size="small"
                  aria-label={t("Withdraw: {0}", "Vzít zpět: {0}", describeApprovalScope(tool))}
                  onPress={() => change({ alwaysAllow: always.filter((one) => one !== tool) })}
                >
                  {t("Withdraw", "Vzít zpět")}
                </Button>
              </CardRow>
            ))}
          </Card>
        )}
        {permission === "work" && (
          <AllowedPrograms
            names={draft.allowedCommands ?? []}
            onChange={(allowedCommands) => change({ allowedCommands })}
          />
        )}
        {permission !== "read-only" && (advanced || agent.testCommand) && (
          <TextField
            label={t("Check after changes", "Kontrola po změnách")}
            hint={t(
              "A command that runs after files have changed.",
              "Příkaz, který se spustí, když se změnily soubory.",
            )}
            placeholder="npm test"
            value={draft.testCommand ?? ""}
            onChange={(testCommand) => change({ testCommand })}
          />
        )}
      </Section>
      {!isNew && <Skills agent={draft} onChange={change} />}
      <footer className={css.foot}>{actions}</footer>
    </Page>
  );
}
