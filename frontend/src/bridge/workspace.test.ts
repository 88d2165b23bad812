import { expect, test } from "vitest";
import type { Task } from "./records";
import { type Snapshot, type Workspace, withSnapshot } from "./workspace";

const task = (id: string, status = "running") => ({ id, status }) as Task;
const current: Workspace = {
  state: "ready",
  accounts: [{ id: "a" } as never],
  projects: [],
  agents: [],
  imports: [],
  memory: [],
  settings: [],
  taskIds: ["1", "2"],
  tasks: { 1: task("1"), 2: task("2") },
};
const snapshot = (part: Partial<Snapshot>): Snapshot => ({
  tasks: [],
  taskEpoch: "e",
  taskGeneration: 2,
  tasksDelta: true,
  ...part,
});

test("an answer without changes leaves every list and task as it is", () => {
  const next = withSnapshot(current, snapshot({ restSame: true, taskIdsSame: true }));
  expect(next.accounts).toBe(current.accounts);
  expect(next.tasks).toBe(current.tasks);
});

test("changed tasks replace the old ones, untouched tasks stay the same object, deleted ones go", () => {
  const next = withSnapshot(
    current,
    snapshot({ restSame: true, tasks: [task("3"), task("2", "completed")], taskIds: ["2", "3"] }),
  );
  expect(Object.keys(next.tasks)).toEqual(["2", "3"]);
  expect(next.tasks[2]!.status).toBe("completed");
  const later = withSnapshot(next, snapshot({ restSame: true, tasks: [task("2", "failed")], taskIdsSame: true }));
  expect(later.tasks[3]).toBe(next.tasks[3]);
});

test("lists that come back empty are empty", () => {
  expect(withSnapshot(current, snapshot({ accounts: [], taskIdsSame: true })).accounts).toEqual([]);
});
