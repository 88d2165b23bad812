import { expect, test, vi } from "vitest";
import type { Setting, Task } from "./records";
import { type Snapshot, type Workspace, changeSetting, withSnapshot } from "./workspace";

const call = vi.hoisted(() => vi.fn());
vi.mock("./call", () => ({ call }));

const task = (id: string, row: number, status = "running") => ({ id, row, status, createdAt: 7 }) as Task;
const current: Workspace = {
  state: "ready",
  unreadable: [],
  accounts: [{ id: "a" } as never, { id: "b" } as never],
  projects: [],
  agents: [],
  imports: [],
  memory: [],
  settings: [],
  tasks: { one: task("one", 1), two: task("two", 2) },
  chats: new Set(["chat"]),
};
const after = (lists: Snapshot["lists"]) => withSnapshot(current, { cursor: "", unreadable: [], lists });

test("an answer without changes leaves every list and run as it is", () => {
  const next = after({});
  expect(next.accounts).toBe(current.accounts);
  expect(next.tasks).toBe(current.tasks);
});

test("changed runs replace the old ones, untouched ones stay the same object, deleted ones go", () => {
  const next = after({ tasks: { records: [task("three", 3), task("two", 2, "completed")], removed: ["one"] } });
  expect(Object.keys(next.tasks)).toEqual(["two", "three"]);
  expect(next.tasks.two!.status).toBe("completed");
  expect(next.chats).toBe(current.chats);
  expect(after({ tasks: { records: [task("older", 0)] } }).tasks.one).toBe(current.tasks.one);
  expect(Object.keys(after({ tasks: { records: [task("older", 0)] } }).tasks)).toEqual(["older", "one", "two"]);
});

test("a record keeps its position unless it was deleted and created again", () => {
  const again = { id: "a", alias: "again" } as never;
  expect(after({ accounts: { records: [again] } }).accounts.map(({ id }) => id)).toEqual(["a", "b"]);
  expect(after({ accounts: { records: [again], removed: ["a"] } }).accounts.map(({ id }) => id)).toEqual(["b", "a"]);
});

test("a complete list replaces the old one, and chats load their runs again", () => {
  const next = after({ accounts: { records: [], whole: true }, tasks: { records: [task("two", 2)], whole: true } });
  expect(next.accounts).toEqual([]);
  expect(Object.keys(next.tasks)).toEqual(["two"]);
  expect(next.chats.size).toBe(0);
});

test("missing members of a record get default values", () => {
  const next = after({
    accounts: { records: [{ id: "a" } as never] },
    settings: { records: [{ id: "schedule:daily", time: "07:00", days: null } as never] },
  });
  expect(next.accounts[0]!.alias).toBe("");
  expect(next.settings).toEqual([{ id: "schedule:daily", time: "07:00", days: [] }]);
});

test("simultaneous changes of a setting are all kept", async () => {
  let stored: Setting = { id: "list", items: ["a", "b", "c"] };
  call.mockImplementation(async (_, { action, payload }) => {
    if (action === "save") stored = payload.value;
    return { lists: { settings: { records: [stored] } } };
  });
  const without = (item: string) =>
    changeSetting("list", ({ items }) => ({ items: (items as string[]).filter((one) => one !== item) }));
  const failing = changeSetting("list", () => {
    throw new Error("no");
  });
  await Promise.all([without("a"), expect(failing).rejects.toThrow(), without("b")]);
  expect(stored).toEqual({ id: "list", items: ["c"] });
});
