import { useEffect, useRef } from "react";
import { answerOf } from "../bridge/live";
import { answerer, askedOf, chatOf, isOver, isShown, withoutHeading } from "../bridge/runs";
import { toolRequestsOf, useFirstRequests, useWaitingRuns } from "../bridge/waiting";
import { useWorkspace, workspace } from "../bridge/workspace";
import { loadWholeRun } from "../bridge/wholeRuns";
import { Told, readAloud, shortly, tell } from "../parts/Told";
import { endings } from "../parts/endings";
import { readToolWish } from "../parts/toolInput";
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

/** Of what a run asks at once, one after the other is shown. */
const shownOf = (run: string) => toolRequestsOf(run)[0]?.id ?? run;

function questionOf(run: string): string {
  const [request] = toolRequestsOf(run);
  const name = nameOf(run);
  if (request) {
    const { wish, target = "" } = readToolWish(request.tool, request.input, request.before);
    return [`${name} ${wish}`, shortly(target)].filter(Boolean).join(": ");
  }
  const task = workspace.get().tasks[run]!;
  const asked = task.askedBy || task.answeredBy ? withoutHeading(askedOf(task)) : askedOf(task);
  return t("{0} needs your approval: {1}", "{0} čeká na vaše schválení: {1}", name, shortly(asked));
}

/** Whoever waits for a short answer hears it whole. */
async function answerTo(run: string): Promise<string> {
  const task = workspace.get().tasks[run]!;
  const place = currentPlace();
  const isOpen = openAt(place).page.id === "reception" || (place.page === "chat" && place.rest[0] === chatOf(task));
  return isOpen ? readAloud(answerOf(await loadWholeRun(run).catch(() => task))) : "";
}

async function endOf(run: string): Promise<string | undefined> {
  const status = workspace.get().tasks[run]?.status;
  if (status === "completed")
    return [t("{0} has finished", "Hotovo: {0}", nameOf(run)), await answerTo(run)].filter(Boolean).join(". ");
  if (status === "failed") return t("{0} couldn't finish", "Nedokončeno: {0}", nameOf(run));
  return status && endings[status]?.();
}

/** Tells those who don't see the window what others see by themselves: that somebody asks, and that work is done. */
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
    void Promise.all([...asks.map(questionOf), ...ends.map(endOf)]).then((all) => {
      const news = [...new Set(all.filter(Boolean))];
      if (news.length > 0) tell(news.join(". "));
    });
  }, [waiting, requests, going]);
  return <Told />;
}
