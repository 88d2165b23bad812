import { expect, test } from "vitest";
import type { TeamRun, TeamTask } from "./team";
import { assignmentsOf, comingWorkers, notesOf, turnsOf, withoutNotes } from "./turns";

const tasks = (...turns: [agentId: string, teamStage: TeamTask["teamStage"]][]) =>
  turns.map(([agentId, teamStage], index) => ({ id: String(index), agentId, teamStage }) as TeamTask);

test("consecutive runs of a member are one turn, work that was sent back is another", () => {
  const turns = turnsOf(
    tasks(
      ["ada", "planning"],
      ["ada", "planning"],
      ["ben", "worker"],
      ["ben", "worker"],
      ["cyd", "worker"],
      ["ada", "review"],
      ["ben", "worker"],
      ["ada", "review"],
    ),
  );
  expect(turns.map(({ kind, task }) => `${task.id} ${kind}`)).toEqual([
    "1 plan",
    "3 part",
    "4 part",
    "5 check",
    "6 again",
    "7 last",
  ]);
  expect(turnsOf(tasks(["ada", "planning"], ["ada", "review"]))[1]?.kind).toBe("alone");
});

test("assignments and return notes are read from the lead's answers", () => {
  const plan = 'Here: {"assignments":[{"agentId":"ben","task":"Beds"}]} Good luck!';
  expect([...assignmentsOf(plan)]).toEqual([["ben", "Beds"]]);
  expect(assignmentsOf('{"alone":true}').size).toBe(0);
  expect(assignmentsOf('{"assign').size).toBe(0);
  const check = 'No.\n```tavrel-returns\n[{"agentId":"ben","note":"Tulips, too"}]\n```';
  expect([...notesOf(check)]).toEqual([["ben", "Tulips, too"]]);
  expect(withoutNotes(check)).toBe("No.");
  expect(notesOf("All good").size).toBe(0);
});

test("the next workers are listed in the order of the plan", () => {
  const run = { status: "running", stage: "worker", order: [2, 0, 1], step: 0, workers: ["a", "b", "c"] };
  expect(comingWorkers(run as unknown as TeamRun)).toEqual(["a", "b"]);
  expect(comingWorkers({ ...run, stage: "review" } as unknown as TeamRun)).toEqual([]);
});
