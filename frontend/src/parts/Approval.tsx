import { type ReactNode, useId, useState } from "react";
import { methodOf } from "../bridge/methods";
import type { Task } from "../bridge/records";
import { type ToolRequest, askedOf, decideRun } from "../bridge/runs";
import { useAnswer } from "../bridge/useAnswer";
import { answerToolRequest, useToolRequests } from "../bridge/waiting";
import { useWholeRun } from "../bridge/wholeRuns";
import { useWorkspace, workspaceCall } from "../bridge/workspace";
import { t } from "../texts";
import { explain } from "../texts/problems";
import css from "./Approval.module.css";
import { Asking } from "./Asking";
import { Code } from "./Code";
import { Pieces } from "./Diff";
import { Problem } from "./Page";
import { LowText, PlainInput, PlainText } from "./PlainText";
import { canStay, coverOf, readToolWish } from "./toolInput";
import { showInLine } from "./unseen";

/** What the run may do. Codex reviews by itself what its agents want to do, and asks nobody. */
export function permissionOf(
  {
    executionMode,
    access,
    accessNote,
    isolated,
    workingFolderCanonical,
    mediaPreparation,
  }: Pick<Task, "executionMode" | "access" | "accessNote" | "isolated" | "workingFolderCanonical" | "mediaPreparation">,
  byCodex: boolean,
): string {
  const folder = workingFolderCanonical || t("the project's folder", "složka projektu");
  if (executionMode !== "work" && mediaPreparation)
    return t(
      "Your message, the latest part of this chat and the photos that it looks at are sent. It can add pictures and videos to Promotion › Library; nothing else on this computer changes.",
      "Odešle se vaše zpráva, poslední část tohoto chatu a fotky, které si prohlédne. Do Propagace › Knihovny smí přidávat obrázky a videa, jinak se v tomto počítači nic nezmění.",
    );
  if (executionMode !== "work")
    return t(
      "Your message and the latest part of this chat are sent. Nothing on this computer changes.",
      "Odešle se vaše zpráva a poslední část tohoto chatu. V tomto počítači se nic nezmění.",
    );
  const reviewed = access === "ask" && byCodex;
  const sentences: string[] = [];
  if (access === "full")
    sentences.push(
      t(
        "It can do anything you can do on this computer, starting in {0}. A restore point is created first.",
        "Smí v tomto počítači vše, co vy. Pracovní složka: {0}. Nejdřív se vytvoří bod obnovy.",
        folder,
      ),
    );
  else if (access === "ask" && !reviewed)
    sentences.push(
      t(
        "It works in {0} and asks you before each step that needs permission. A restore point is created first.",
        "Pracovní složka: {0}. Před každým krokem, který vyžaduje svolení, se vás zeptá. Nejdřív se vytvoří bod obnovy.",
        folder,
      ),
    );
  else if (reviewed || !isolated)
    sentences.push(
      t(
        "It can create and change files in {0}. A restore point is created first.",
        "Smí vytvářet a měnit soubory. Pracovní složka: {0}. Nejdřív se vytvoří bod obnovy.",
        folder,
      ),
    );
  if (reviewed)
    sentences.push(
      t("Anything beyond that is decided by Codex itself, not by you.", "O všem dalším rozhoduje sám Codex, ne vy."),
    );
  if (isolated)
    sentences.push(
      t(
        "It works on a copy of {0}. Afterwards you decide what happens to the changes.",
        "Pracuje na kopii složky: {0}. O změnách pak rozhodnete vy.",
        folder,
      ),
    );
  if (mediaPreparation && access !== "full")
    sentences.push(
      t(
        "It can also use what is in Promotion › Library and add to it.",
        "Smí také používat, co je v Propagaci › Knihovně, a přidávat do ní.",
      ),
    );
  if (accessNote) sentences.push(explain(accessNote));
  return sentences.join(" ");
}

const written = (content: unknown) => (typeof content === "string" ? content : JSON.stringify(content, null, 2));

/** For whoever wants to know every word before saying yes. */
export function ExactlySent({ children }: { children: () => ReactNode }) {
  const [open, setOpen] = useState(false);
  return (
    <details className={css.sent} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>{t("See exactly what is sent", "Co přesně se odešle")}</summary>
      {open && children()}
    </details>
  );
}

function Sent({ id }: { id: string }) {
  const { value, problem, reload } = useAnswer(() => workspaceCall("task", { id }), [id]);
  if (problem !== undefined) return <Problem problem={problem} onRetry={reload} />;
  return value?.requestMessages?.map(({ role, content }, index) => (
    <Code whole key={index} text={written(content)} language={role} />
  ));
}

/** A request that starts only when the person says so. */
export function RunApproval({ task: known, name }: { task: Task; name: string }) {
  const byCodex = useWorkspace(({ accounts }) =>
    accounts.some((account) => account.id === known.accountId && methodOf(account).decides === "program"),
  );
  const fromAgent = Boolean(known.askedBy || known.answeredBy);
  const task = useWholeRun(known, fromAgent);
  const start = {
    label: t("Let it start", "Spustit"),
    tone: "agent" as const,
    onPress: () => decideRun(task.id, true),
  };
  return (
    <Asking
      title={t("{0} is ready and waiting for your approval", "{0} čeká jen na vaše schválení", name)}
      answers={[
        ...(fromAgent && task.cut ? [] : [start]), // not before all of it is there to read
        { label: t("Don't start", "Nespouštět"), onPress: () => decideRun(task.id, false) },
      ]}
    >
      {fromAgent && <PlainText text={askedOf(task)} />}
      <p>{permissionOf(task, byCodex)}</p>
      <ExactlySent>{() => <Sent id={task.id} />}</ExactlySent>
    </Asking>
  );
}

const longestSpoken = 300;

function ToolQuestion({ run, request, name }: { run: string; request: ToolRequest; name: string }) {
  const { wish, target, said, code, changes, input, lasts } = readToolWish(request.tool, request.input);
  const id = useId();
  const answer = (allow: boolean, always?: boolean) => answerToolRequest(run, request.id, allow, always);
  const stays = canStay(request.tool);
  const about = target || changes?.map(({ path }) => path).join(", ") || code?.text;
  return (
    <Asking
      title={`${name} ${wish}`}
      about={about?.slice(0, longestSpoken)}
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

/** What a running agent asks to do now, one question after the other. */
export function ToolRequests({ task, name }: { task: Pick<Task, "id">; name: string }) {
  const [first] = useToolRequests(task.id);
  return first ? <ToolQuestion key={first.id} run={task.id} request={first} name={name} /> : null;
}
