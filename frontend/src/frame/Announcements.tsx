import { useEffect, useRef } from "react";
import { answerOf } from "../bridge/live";
import type { Task } from "../bridge/records";
import { answererName, chatOf, isOver, isShown, requestOf } from "../bridge/runs";
import { toolRequestsOf, useFirstRequests, useWaitingRuns } from "../bridge/waiting";
import { useWorkspace, workspace } from "../bridge/workspace";
import { loadWholeRun } from "../bridge/wholeRuns";
import { Announcer, toSpokenText, toAnnouncement, announce } from "../components/Announcer";
import { readJson } from "../components/answerData";
import { endMessages } from "../components/endMessages";
import { describeToolRequest, subjectOf } from "../components/toolRequest";
import { t } from "../texts";
import { matchRoute } from "./pageLookup";
import { currentRoute } from "./route";

function nameOf(run: string): string {
  const { tasks, agents, accounts } = workspace.get();
  const task = tasks[run];
  return answererName(
    agents.find(({ id }) => id === task?.agentId),
    accounts.find(({ id }) => id === task?.accountId),
  );
}

/** Returns the id of the request that a run shows now, which is its first one, or else the id of the run. */
const shownQuestionId = (run: string) => toolRequestsOf(run)[0]?.id ?? run;

/**
 * Returns the announcement for a run that waits for the user. Undefined for changes that wait for a decision, which are
 * announced with the end of the run.
 */
function describeQuestion(run: string): string | undefined {
  const [request] = toolRequestsOf(run);
  const name = nameOf(run);
  if (request) {
    const details = describeToolRequest(request.tool, request.input, request.before);
    return [`${name} ${details.action}`, toAnnouncement(subjectOf(details))].filter(Boolean).join(": ");
  }
  const task = workspace.get().tasks[run]!;
  if (isOver(task)) return undefined;
  return t("{0} needs your approval: {1}", "{0} čeká na vaše schválení: {1}", name, toAnnouncement(requestOf(task)));
}

/**
 * Returns the part of an answer that is meant for the user. Empty for most answers of team members, which are for each
 * other.
 */
async function userAnswerOf(task: Task): Promise<string> {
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
function isUserWaiting(task: Task): boolean {
  const route = currentRoute();
  return matchRoute(route).page.id === "reception" || (route.page === "chat" && route.rest[0] === chatOf(task));
}

async function describeChanges(task: Task | undefined): Promise<string | undefined> {
  if (!task?.pendingMerge) return undefined;
  const { describeChangeState } = await import("../components/ChangeActions");
  return describeChangeState(task);
}

async function describeEnd(run: string): Promise<string | undefined> {
  const task = workspace.get().tasks[run];
  const status = task?.status;
  if (task && status === "completed") {
    const isWaiting = isUserWaiting(task);
    const words = isWaiting || task.teamStage ? await userAnswerOf(task) : "";
    if (task.teamStage && !words) return undefined; // the team is still working
    const answer = isWaiting && (await toSpokenText(words));
    return [t("{0} has finished", "Hotovo: {0}", nameOf(run)), answer].filter(Boolean).join(". ");
  }
  if (status === "failed") return t("{0} couldn't finish", "Nedokončeno: {0}", nameOf(run));
  return status && endMessages[status]?.();
}

/** Announces to screen readers that an agent asks something or has finished. */
export function Announcements() {
  const waiting = useWaitingRuns();
  const activeRuns = useWorkspace(({ tasks }) =>
    Object.values(tasks)
      .filter((task) => isShown(task) && !isOver(task))
      .map(({ id }) => id),
  );
  const requests = useFirstRequests();
  const before = useRef({ questions: waiting.map(shownQuestionId), activeRuns });
  useEffect(() => {
    const questions = waiting.map(shownQuestionId);
    const newQuestions = waiting.filter((_, index) => !before.current.questions.includes(questions[index]!));
    const endedRuns = before.current.activeRuns.filter((run) => !activeRuns.includes(run));
    before.current = { questions, activeRuns };
    void Promise.all([
      ...newQuestions.map(describeQuestion),
      ...endedRuns.flatMap((run) => [describeEnd(run), describeChanges(workspace.get().tasks[run])]),
    ]).then((all) => {
      const announcements = [...new Set(all.filter(Boolean))];
      if (announcements.length > 0) announce(announcements.join(". "));
    });
  }, [waiting, requests, activeRuns]);
  return <Announcer />;
}
