import { type ReactNode, useId, useState } from "react";
import { methodOf } from "../bridge/methods";
import type { Task } from "../bridge/records";
import { type ToolRequest, userPromptOf, decideRun, isFromAgent, requestOf } from "../bridge/runs";
import { useAsync } from "../bridge/useAsync";
import { answerToolRequest, useToolRequests } from "../bridge/waiting";
import { useWholeRun } from "../bridge/wholeRuns";
import { saveRecord, useWorkspace, workspaceCall } from "../bridge/workspace";
import { truncate, t } from "../texts";
import { explain } from "../texts/problems";
import css from "./Approval.module.css";
import { QuestionCard } from "./QuestionCard";
import { Code } from "./Code";
import { ProposedChanges } from "./Diff";
import { Problem } from "./Page";
import { ScrollableText, PlainInput, PlainText } from "./PlainText";
import { canAlwaysAllow, describeApprovalScope, describeToolRequest, subjectOf } from "./toolRequest";
import { describePermission } from "./permission";
import { markInvisibleInLine } from "./invisibleCharacters";

const contentToText = (content: unknown) => (typeof content === "string" ? content : JSON.stringify(content, null, 2));

const maxSpokenLength = 300;

/** Collapsed section with the exact text that is sent. */
export function SentTextDetails({ label, children }: { label?: string; children: () => ReactNode }) {
  const [open, setOpen] = useState(false);
  return (
    <details className={css.sentText} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>{label ?? t("See exactly what is sent", "Co přesně se odešle")}</summary>
      {open && children()}
    </details>
  );
}

function SentMessages({ id }: { id: string }) {
  const { value, problem, reload } = useAsync(
    () => Promise.all([workspaceCall("task", { id }), workspaceCall("toldAtStart", { id })]),
    [id],
  );
  if (problem !== undefined) return <Problem problem={problem} onRetry={reload} />;
  if (!value) return null;
  const [task, startContext] = value;
  return (
    <>
      {task.requestMessages?.map(({ role, content }, index) => (
        <Code showAll key={index} text={contentToText(content)} language={role} />
      ))}
      {startContext && (
        <>
          <small>
            {t(
              "When it starts, the agent is also told this, and how its tools work:",
              "Při spuštění se agent dozví ještě tohle a jak fungují jeho nástroje:",
            )}
          </small>
          <Code showAll text={startContext.trim()} language="system" />
        </>
      )}
    </>
  );
}

/** Asks for approval before a run starts. */
export function RunApproval({ task: known, name: fullName }: { task: Task; name: string }) {
  const name = truncate(fullName);
  const byCodex = useWorkspace(({ accounts }) =>
    accounts.some((account) => account.id === known.accountId && methodOf(account).decides === "program"),
  );
  const fromAgent = isFromAgent(known);
  const task = useWholeRun(known, fromAgent);
  const agent = useWorkspace(({ agents }) => agents.find(({ id }) => id === known.agentId));
  const always = async () => {
    await saveRecord("agents", { ...agent!, autoApprove: true });
    await decideRun(task.id, true);
  };
  const start = {
    label: t("Let it start", "Spustit"),
    tone: "agent" as const,
    onPress: () => decideRun(task.id, true),
  };
  return (
    <QuestionCard
      title={t("{0} is ready and waiting for your approval", "{0} čeká jen na vaše schválení", name)}
      about={requestOf(task).slice(0, maxSpokenLength)}
      answers={[
        ...(fromAgent && task.cut ? [] : [start]), // not before its whole text is loaded
        // If the agent may start without approval, this task waits for a reason of its own.
        ...(agent && !agent.autoApprove && !fromAgent
          ? [{ label: t("Always let {0} start", "{0}: spouštět vždy", name), onPress: always }]
          : []),
        { label: t("Don't start", "Nespouštět"), onPress: () => decideRun(task.id, false) },
      ]}
    >
      {fromAgent && <PlainText text={userPromptOf(task)} />}
      {task.waitsBecause && <p>{explain(task.waitsBecause)}</p>}
      <p>{describePermission(task, byCodex)}</p>
      <SentTextDetails>{() => <SentMessages id={task.id} />}</SentTextDetails>
    </QuestionCard>
  );
}

type RequestingRun = Pick<Task, "id" | "access">;

function ToolQuestion({ task, request, name: fullName }: { task: RequestingRun; request: ToolRequest; name: string }) {
  const details = describeToolRequest(request.tool, request.input, request.before);
  const { action, target, agentDescription, code, changes, input, isLasting } = details;
  const id = useId();
  const name = truncate(fullName);
  const answer = (allow: boolean, always?: boolean) => answerToolRequest(task.id, request.id, allow, always);
  // An agent limited to its folder has to ask every time.
  const offersAlways = task.access === "ask" && canAlwaysAllow(request.tool);
  return (
    <QuestionCard
      title={`${name} ${action}`}
      about={subjectOf(details).slice(0, maxSpokenLength)}
      answers={[
        {
          label: isLasting ? t("Allow", "Povolit") : t("Allow once", "Povolit jednou"),
          tone: "agent",
          onPress: () => answer(true),
        },
        ...(offersAlways
          ? [{ label: t("Always allow", "Povolit vždy"), describedBy: id, onPress: () => answer(true, true) }]
          : []),
        { label: t("No", "Ne"), tone: "quiet", onPress: () => answer(false) },
      ]}
    >
      {target && <p>{markInvisibleInLine(target)}</p>}
      {agentDescription && (
        <p className={css.agentDescription}>
          {t("{0} says: “{1}”", "{0} říká: „{1}“", name, markInvisibleInLine(agentDescription))}
        </p>
      )}
      <ScrollableText>
        {code && <Code showAll text={code.text} language={code.language} />}
        {changes && <ProposedChanges files={changes} />}
        {input && <PlainInput input={input} />}
      </ScrollableText>
      {offersAlways && (
        <small id={id}>
          {t(
            "“Always” applies to {0} in every chat: {1}. You can change this on the agent's page.",
            "„Vždy“ platí pro agenta {0} ve všech chatech: {1}. Změnit to můžete na stránce agenta.",
            name,
            describeApprovalScope(request.tool!),
          )}
        </small>
      )}
    </QuestionCard>
  );
}

/** Shows the tool requests of a running agent, one at a time. */
export function ToolRequests({ task, name }: { task: RequestingRun; name: string }) {
  const [first] = useToolRequests(task.id);
  return first ? <ToolQuestion key={first.id} task={task} request={first} name={name} /> : null;
}
