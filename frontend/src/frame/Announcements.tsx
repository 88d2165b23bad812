import { useEffect, useRef, useState } from "react";
import { speak } from "../bridge/call";
import { answerer, isOver, isShown } from "../bridge/runs";
import { useWaitingRuns } from "../bridge/waiting";
import { useWorkspace, workspace } from "../bridge/workspace";
import { t } from "../texts";

function nameOf(run: string): string {
  const { tasks, agents, accounts } = workspace.get();
  const task = tasks[run];
  return answerer(
    agents.find(({ id }) => id === task?.agentId),
    accounts.find(({ id }) => id === task?.accountId),
  );
}

function endOf(run: string): string | undefined {
  const status = workspace.get().tasks[run]?.status;
  if (status === "completed") return t("{0} has finished", "Hotovo: {0}", nameOf(run));
  if (status === "failed") return t("{0} couldn't finish", "Nedokončeno: {0}", nameOf(run));
  return undefined;
}

/** Tells those who don't see the window what others see by themselves: that somebody asks, and that work is done. */
export function Announcements() {
  const waiting = useWaitingRuns();
  const going = useWorkspace(({ tasks }) =>
    Object.values(tasks)
      .filter((task) => isShown(task) && !isOver(task))
      .map(({ id }) => id),
  );
  const before = useRef({ waiting, going });
  const [said, say] = useState({ turn: 0, text: "" });
  useEffect(() => {
    const asks = waiting.filter((run) => !before.current.waiting.includes(run));
    const ends = before.current.going.filter((run) => !going.includes(run));
    before.current = { waiting, going };
    const news = [
      ...asks.map((run) => t("{0} needs your approval", "{0} čeká na vaše schválení", nameOf(run))),
      ...ends.map(endOf),
    ].filter(Boolean);
    if (news.length === 0) return;
    const text = news.join(". ");
    say(({ turn }) => ({ turn: turn + 1, text }));
    speak(text);
  }, [waiting, going]);
  return (
    <p role="status" className="only-spoken">
      {/* The same words again are news too. */}
      <span key={said.turn}>{said.text}</span>
    </p>
  );
}
