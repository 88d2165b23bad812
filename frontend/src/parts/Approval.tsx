import { type ReactNode, useId, useState } from "react";
import { methodOf } from "../bridge/methods";
import type { Task } from "../bridge/records";
import { type ToolRequest, askedOf, decideRun, isFromAgent, requestOf } from "../bridge/runs";
import { useAnswer } from "../bridge/useAnswer";
import { answerToolRequest, useToolRequests } from "../bridge/waiting";
import { useWholeRun } from "../bridge/wholeRuns";
import { saveRecord, useWorkspace, workspaceCall } from "../bridge/workspace";
import { inShort, t } from "../texts";
import { explain } from "../texts/problems";
import css from "./Approval.module.css";
import { Asking } from "./Asking";
import { Code } from "./Code";
import { Pieces } from "./Diff";
import { Problem } from "./Page";
import { LowText, PlainInput, PlainText } from "./PlainText";
import { canStay, coverOf, readToolWish, subjectOf } from "./toolInput";
import { permissionOf } from "./permission";
import { showInLine } from "./unseen";

const written = (content: unknown) => (typeof content === "string" ? content : JSON.stringify(content, null, 2));

const longestSpoken = 300;

/** Collapsed section with the exact text that is sent. */
export function ExactlySent({ label, children }: { label?: string; children: () => ReactNode }) {
  const [open, setOpen] = useState(false);
  return (
    <details className={css.sent} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>{label ?? t("See exactly what is sent", "Co přesně se odešle")}</summary>
      {open && children()}
    </details>
  );
}

function Sent({ id }: { id: string }) {
  const { value, problem, reload } = useAnswer(
    () => Promise.all([workspaceCall("task", { id }), workspaceCall("toldAtStart", { id })]),
    [id],
  );
  if (problem !== undefined) return <Problem problem={problem} onRetry={reload} />;
  if (!value) return null;
  const [task, told] = value;
  return (
    <>
      {task.requestMessages?.map(({ role, content }, index) => (
        <Code whole key={index} text={written(content)} language={role} />
      ))}
      {told && (
        <>
          <small>
            {t(
              "When it starts, the agent is also told this, and how its tools work:",
              "Při spuštění se agent dozví ještě tohle a jak fungují jeho nástroje:",
            )}
          </small>
          <Code whole text={told.trim()} language="system" />
        </>
      )}
    </>
  );
}

/** Asks for approval before a run starts. */
export function RunApproval({ task: known, name: whole }: { task: Task; name: string }) {
  const name = inShort(whole);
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
    <Asking
      title={t("{0} is ready and waiting for your approval", "{0} čeká jen na vaše schválení", name)}
      about={requestOf(task).slice(0, longestSpoken)}
      answers={[
        ...(fromAgent && task.cut ? [] : [start]), // not before its whole text is loaded
        // If the agent may start without approval, this task waits for a reason of its own.
        ...(agent && !agent.autoApprove && !fromAgent
          ? [{ label: t("Always let {0} start", "{0}: spouštět vždy", name), onPress: always }]
          : []),
        { label: t("Don't start", "Nespouštět"), onPress: () => decideRun(task.id, false) },
      ]}
    >
      {fromAgent && <PlainText text={askedOf(task)} />}
      {task.waitsBecause && <p>{explain(task.waitsBecause)}</p>}
      <p>{permissionOf(task, byCodex)}</p>
      <ExactlySent>{() => <Sent id={task.id} />}</ExactlySent>
    </Asking>
  );
}

type Asker = Pick<Task, "id" | "access">;

function ToolQuestion({ task, request, name: whole }: { task: Asker; request: ToolRequest; name: string }) {
  const read = readToolWish(request.tool, request.input, request.before);
  const { wish, target, said, code, changes, input, lasts } = read;
  const id = useId();
  const name = inShort(whole);
  const answer = (allow: boolean, always?: boolean) => answerToolRequest(task.id, request.id, allow, always);
  // An agent limited to its folder has to ask every time.
  const stays = task.access === "ask" && canStay(request.tool);
  return (
    <Asking
      title={`${name} ${wish}`}
      about={subjectOf(read).slice(0, longestSpoken)}
      answers={[
        {
          label: lasts ? t("Allow", "Povolit") : t("Allow once", "Povolit jednou"),
          tone: "agent",
          onPress: () => answer(true),
        },
        ...(stays
          ? [{ label: t("Always allow", "Povolit vždy"), describedBy: id, onPress: () => answer(true, true) }]
          : []),
        { label: t("No", "Ne"), tone: "quiet", onPress: () => answer(false) },
      ]}
    >
      {target && <p>{showInLine(target)}</p>}
      {said && <p className={css.said}>{t("{0} says: “{1}”", "{0} říká: „{1}“", name, showInLine(said))}</p>}
      <LowText>
        {code && <Code whole text={code.text} language={code.language} />}
        {changes && <Pieces files={changes} />}
        {input && <PlainInput input={input} />}
      </LowText>
      {stays && (
        <small id={id}>
          {t(
            "“Always” applies to {0} in every chat: {1}. You can change this on the agent's page.",
            "„Vždy“ platí pro agenta {0} ve všech chatech: {1}. Změnit to můžete na stránce agenta.",
            name,
            coverOf(request.tool!),
          )}
        </small>
      )}
    </Asking>
  );
}

/** Shows the tool requests of a running agent, one at a time. */
export function ToolRequests({ task, name }: { task: Asker; name: string }) {
  const [first] = useToolRequests(task.id);
  return first ? <ToolQuestion key={first.id} task={task} request={first} name={name} /> : null;
}
