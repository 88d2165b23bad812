import { type ReactNode, useId, useLayoutEffect, useRef, useState } from "react";
import { methodOf } from "../bridge/methods";
import type { Task } from "../bridge/records";
import { type ToolRequest, decideRun } from "../bridge/runs";
import { answerToolRequest, useToolRequests } from "../bridge/waiting";
import { useAnswer } from "../bridge/useAnswer";
import { useWorkspace, workspaceCall } from "../bridge/workspace";
import { t } from "../texts";
import { explain } from "../texts/problems";
import css from "./Approval.module.css";
import { Button } from "./Button";
import { Code } from "./Code";
import { Diff } from "./Diff";
import { Problem } from "./Page";
import { canStay, coverOf, readToolWish } from "./toolInput";

interface AskingProps {
  title: ReactNode;
  children?: ReactNode;
  /** The answers, the usual one first. */
  answers: ReactNode;
}

/** Whoever has answered by keyboard goes on with the next question, else where they write. */
function goOn() {
  if (document.activeElement !== document.body) return;
  const next = ["[data-asking] footer button", "main textarea", "main"];
  next
    .map((place) => document.querySelector<HTMLElement>(place))
    .find(Boolean)
    ?.focus();
}

/** An agent waits for the person's word. */
export function Asking({ title, children, answers }: AskingProps) {
  const section = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const element = section.current!;
    return () => void (element.contains(document.activeElement) && setTimeout(goOn));
  }, []);
  return (
    <section
      ref={section}
      data-asking
      className={css.asking}
      role="group"
      aria-label={t("Your decision is needed", "Je potřeba vaše rozhodnutí")}
    >
      <h2>{title}</h2>
      {children}
      <footer>{answers}</footer>
    </section>
  );
}

/** What the run may do. Codex reviews by itself what its agents want to do, and asks nobody. */
export function permissionOf(
  {
    executionMode,
    access,
    accessNote,
    isolated,
    workingFolderCanonical,
  }: Pick<Task, "executionMode" | "access" | "accessNote" | "isolated" | "workingFolderCanonical">,
  byCodex: boolean,
): string {
  const folder = workingFolderCanonical || t("the project's folder", "složka projektu");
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
        "It may do everything you can do on this computer, beginning in {0}. A restore point is made first.",
        "Smí v tomto počítači vše, co vy. Pracovní složka: {0}. Nejdřív se vytvoří bod obnovy.",
        folder,
      ),
    );
  else if (access === "ask" && !reviewed)
    sentences.push(
      t(
        "It works in {0} and asks you before each step that needs permission. A restore point is made first.",
        "Pracovní složka: {0}. Před každým krokem, který vyžaduje svolení, se vás zeptá. Nejdřív se vytvoří bod obnovy.",
        folder,
      ),
    );
  else if (reviewed || !isolated)
    sentences.push(
      t(
        "It may create and change files in {0}. A restore point is made first.",
        "Smí vytvářet a měnit soubory. Pracovní složka: {0}. Nejdřív se vytvoří bod obnovy.",
        folder,
      ),
    );
  if (reviewed)
    sentences.push(
      t("Codex itself, not you, decides on anything beyond.", "O všem dalším rozhoduje sám Codex, ne vy."),
    );
  if (isolated)
    sentences.push(
      t(
        "It works on a copy of {0}. You decide afterwards what becomes of the changes.",
        "Pracuje na kopii složky: {0}. O změnách pak rozhodnete vy.",
        folder,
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
      <summary>{t("What exactly is sent", "Co přesně se odešle")}</summary>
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
export function RunApproval({ task, name }: { task: Task; name: string }) {
  const byCodex = useWorkspace(({ accounts }) =>
    accounts.some((account) => account.id === task.accountId && methodOf(account).decides === "program"),
  );
  return (
    <Asking
      title={t("{0} is ready and waits for your word", "{0} čeká jen na vaše schválení", name)}
      answers={
        <>
          <Button tone="agent" onPress={() => decideRun(task.id, true)}>
            {t("Let it start", "Spustit")}
          </Button>
          <Button onPress={() => decideRun(task.id, false)}>{t("Don't start", "Nespouštět")}</Button>
        </>
      }
    >
      <p>{permissionOf(task, byCodex)}</p>
      <ExactlySent>{() => <Sent id={task.id} />}</ExactlySent>
    </Asking>
  );
}

function ToolQuestion({ run, request, name }: { run: string; request: ToolRequest; name: string }) {
  const { wish, target, code, diff } = readToolWish(request.tool, request.input);
  const id = useId();
  const answer = (allow: boolean, always?: boolean) => answerToolRequest(run, request.id, allow, always);
  return (
    <Asking
      title={`${name} ${wish}`}
      answers={
        <>
          <Button tone="agent" onPress={() => answer(true)}>
            {t("Allow once", "Povolit jednou")}
          </Button>
          {canStay(request.tool) && (
            <Button aria-describedby={id} onPress={() => answer(true, true)}>
              {t("Always allow", "Povolit vždy")}
            </Button>
          )}
          <Button tone="quiet" onPress={() => answer(false)}>
            {t("No", "Ne")}
          </Button>
        </>
      }
    >
      {target && <p>{target}</p>}
      {code && (
        <div className={css.code}>
          <Code whole text={code.text} language={code.language} />
        </div>
      )}
      {diff && (
        <div className={css.code}>
          <Diff text={diff} pieces />
        </div>
      )}
      {canStay(request.tool) && (
        <small id={id}>
          {t(
            "“Always” holds for {0} in every chat: {1}. You can take it back on the agent's page.",
            "„Vždy“ platí pro agenta {0} ve všech chatech: {1}. Vzít zpět to můžete na stránce agenta.",
            name,
            coverOf(request.tool),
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
