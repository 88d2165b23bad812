// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { interfaceState } from "../bridge/interfaceState";
import type { Setting, Task } from "../bridge/records";
import { workspace } from "../bridge/workspace";
import { dockPages } from "./dockPages";

const everybodys = ["reception", "chat", "agents", "projects", "plan"];
const dock = () => dockPages().map(({ id }) => id);
const put = (tasks: object[], settings: object[]) =>
  workspace.set((current) => ({
    ...current,
    tasks: Object.fromEntries((tasks as Task[]).map((task) => [task.id, task])),
    settings: settings as Setting[],
  }));

test("a page is in the dock once it has content, unless the user has chosen the pages", () => {
  expect(dock()).toEqual(everybodys);
  put([{ id: "quick", agentId: "", status: "completed" }], []);
  expect(dock()).toEqual(everybodys);
  put([], [{ id: "schedule:morning" }]);
  expect(dock()).toEqual([...everybodys, "catalog"]);
  put([{ id: "letter", agentId: "ada", status: "completed" }], []);
  expect(dock()).toEqual([...everybodys, "work"]);
  interfaceState.set({ dockScreens: "chat,connections" });
  expect(dock()).toEqual(["chat", "connections"]);
});
