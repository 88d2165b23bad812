import type { TeamRun, TeamTask } from "./team";

/** A turn of one member. Consecutive runs with the same assignment are one turn. */
export interface Turn {
  kind: "plan" | "part" | "again" | "check" | "last" | "alone";
  task: TeamTask;
}

export function turnsOf(tasks: readonly TeamTask[]): Turn[] {
  const latest = tasks.filter((task, index) => {
    const next = tasks[index + 1];
    return next?.agentId !== task.agentId || next.teamStage !== task.teamStage;
  });
  const hasWorkers = tasks.some(({ teamStage }) => teamStage === "worker");
  return latest.map((task, index): Turn => {
    const earlier = latest.slice(0, index).filter(({ teamStage }) => teamStage === task.teamStage);
    if (task.teamStage === "planning") return { kind: "plan", task };
    if (task.teamStage === "worker")
      return { kind: earlier.some(({ agentId }) => agentId === task.agentId) ? "again" : "part", task };
    if (!hasWorkers) return { kind: "alone", task };
    return { kind: earlier.length > 0 ? "last" : "check", task };
  });
}

type TextsByAgent = ReadonlyMap<string, string>;

/** Returns the lead's text for each worker, from a JSON list in its answer. */
function readList(text: string, from: string, to: string, member: string): TextsByAgent {
  try {
    const value = JSON.parse(text.slice(text.indexOf(from), text.lastIndexOf(to) + 1));
    return new Map((value.assignments ?? value).map((entry: Record<string, string>) => [entry.agentId, entry[member]]));
  } catch {
    return new Map(); // the list is missing or still being written
  }
}

export const assignmentsOf = (plan: string) => readList(plan, "{", "}", "task");

const returns = /```tavrel-returns\s([^]*?)(```|$)/;

/** Returns why work was sent back, by agent id. */
export const notesOf = (check: string) => readList(returns.exec(check)?.[1] ?? "", "[", "]", "note");
export const withoutNotes = (check: string) => check.replace(returns, "").trim();

/** Returns the workers whose turn comes after the current one. */
export function comingWorkers({ status, order = [], step = 0, workers, stage }: TeamRun) {
  if (status !== "running" || stage !== "worker") return [];
  return order.slice(step + 1).flatMap((place) => workers[place] ?? []);
}
