import { useEffect, useRef } from "react";
import { answerOf } from "../bridge/live";
import type { Task } from "../bridge/records";
import { answerer, chatOf, isOver, isShown, requestOf } from "../bridge/runs";
import { toolRequestsOf, useFirstRequests, useWaitingRuns } from "../bridge/waiting";
import { useWorkspace, workspace } from "../bridge/workspace";
import { loadWholeRun } from "../bridge/wholeRuns";
import { Told, readAloud, shortly, tell } from "../parts/Told";
import { readJson } from "../parts/answerData";
import { endings } from "../parts/endings";
import { readToolWish, subjectOf } from "../parts/toolInput";
import { t } from "../texts";
import { openAt } from "./finding";
import { currentPlace } from "./place";

function nameOf(run: string): string {
  const { tasks, agents, accounts } = workspace.get();
  const task = tasks[run];
  return answerer(
    agents.find(({ id }) => id === task?.agentId),
    accounts.find(({ id }) => id === task?.accountId),
  );
}

/** Returns the id of the request that a run shows now, which is its first one, or else the id of the run. */
const shownOf = (run: string) => toolRequestsOf(run)[0]?.id ?? run;

/**
 * Returns the announcement for a run that waits for the user. Undefined for changes that wait for a decision, which are
 * announced with the end of the run.
 */
function questionOf(run: string): string | undefined {
  const [request] = toolRequestsOf(run);
  const name = nameOf(run);
  if (request) {
    const wish = readToolWish(request.tool, request.input, request.before);
    return [`${name} ${wish.wish}`, shortly(subjectOf(wish))].filter(Boolean).join(": ");
  }
  const task = workspace.get().tasks[run]!;
  if (isOver(task)) return undefined;
  return t("{0} needs your approval: {1}", "{0} čeká na vaše schválení: {1}", name, shortly(requestOf(task)));
}

/**
 * Returns the part of an answer that is meant for the user. Empty for most answers of team members, which are for each
 * other.
 */
async function wordsOf(task: Task): Promise<string> {
  const written = answerOf(await loadWholeRun(task.id).catch(() => task));
  if (task.teamStage === "worker" || written.startsWith("```tavrel-returns")) return "";
  if (task.teamStage !== "planning") return written;
  const plan = readJson(written.slice(written.indexOf("{"), written.lastIndexOf("}") + 1));
  return plan?.alone && typeof plan.answer === "string" ? plan.answer : "";
}

/**
 * Whether the user is in the reception or in the run's chat, and so waits for the answer. Then a short answer is
 * announced, too.
 */
function isRead(task: Task): boolean {
  const place = currentPlace();
  return openAt(place).page.id === "reception" || (place.page === "chat" && place.rest[0] === chatOf(task));
}

async function changesOf(task: Task | undefined): Promise<string | undefined> {
  if (!task?.pendingMerge) return undefined;
  const { stateOf } = await import("../parts/Decisions");
  return stateOf(task);
}

async function endOf(run: string): Promise<string | undefined> {
  const task = workspace.get().tasks[run];
  const status = task?.status;
  if (task && status === "completed") {
    const reads = isRead(task);
    const words = reads || task.teamStage ? await wordsOf(task) : "";
    if (task.teamStage && !words) return undefined; // the team is still working
    const answer = reads && (await readAloud(words));
    return [t("{0} has finished", "Hotovo: {0}", nameOf(run)), answer].filter(Boolean).join(". ");
  }
  if (status === "failed") return t("{0} couldn't finish", "Nedokončeno: {0}", nameOf(run));
  return status && endings[status]?.();
}

/** Announces to screen readers that an agent asks something or has finished. */
export function Announcements() {
  const waiting = useWaitingRuns();
  const going = useWorkspace(({ tasks }) =>
    Object.values(tasks)
      .filter((task) => isShown(task) && !isOver(task))
      .map(({ id }) => id),
  );
  const requests = useFirstRequests();
  const before = useRef({ questions: waiting.map(shownOf), going });
  useEffect(() => {
    const questions = waiting.map(shownOf);
    const asks = waiting.filter((_, index) => !before.current.questions.includes(questions[index]!));
    const ends = before.current.going.filter((run) => !going.includes(run));
    before.current = { questions, going };
    void Promise.all([
      ...asks.map(questionOf),
      ...ends.flatMap((run) => [endOf(run), changesOf(workspace.get().tasks[run])]),
    ]).then((all) => {
      const news = [...new Set(all.filter(Boolean))];
      if (news.length > 0) tell(news.join(". "));
    });
  }, [waiting, requests, going]);
  return <Told />;
}
