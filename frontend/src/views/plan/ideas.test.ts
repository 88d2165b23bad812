// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { addIdea, ideasState, setIdeaDone } from "./ideas";

const call = vi.hoisted(() => vi.fn());
vi.mock("../../bridge/call", () => ({ call }));

const payloadsOf = (action: string) =>
  call.mock.calls
    .map(([, asked]) => asked)
    .filter((asked) => asked.action === action)
    .map(({ payload }) => payload);

test("an idea whose response was lost is sent again with the same id, a corrected one with a new id", async () => {
  let reached = false;
  call.mockImplementation(async (_: string, { action }: { action: string }) => {
    if (action === "add" && !reached) throw new Error("interrupted");
    return { id: "1", tasks: [] };
  });
  await expect(addIdea("Tulips")).rejects.toThrow();
  await expect(addIdea("Tulips")).rejects.toThrow();
  reached = true;
  await addIdea("White tulips");
  await addIdea("White tulips");
  const sources = payloadsOf("add").map(({ sourceId }) => sourceId);
  expect(sources[1]).toBe(sources[0]);
  expect(new Set(sources).size).toBe(3);
});

test("an idea that others have removed disappears when marking it as done fails", async () => {
  ideasState.set({ ideas: [{ id: "1", title: "Tulips", done: false }] });
  call.mockImplementation(async (_: string, { action }: { action: string }) => {
    if (action === "toggle") throw new Error("not found");
    return { tasks: [] };
  });
  await expect(setIdeaDone({ id: "1", done: true })).rejects.toThrow();
  expect(ideasState.get().ideas).toEqual([]);
});
