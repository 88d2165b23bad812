// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

type Call = { command: string; args: { key?: string; value?: string } };

/** Simulates the app's window with a back end that replies with `answer`. */
function open(answer: (call: Call) => unknown) {
  const calls: Call[] = [];
  window.webkit = {
    messageHandlers: {
      tavrel: {
        async postMessage(call: Call) {
          calls.push(call);
          return JSON.stringify((await answer(call)) ?? null);
        },
      },
    },
  } as Window["webkit"];
  return {
    calls,
    saved: (key: string) =>
      calls.filter(({ command, args }) => command === "save_entry" && args.key === key).map(({ args }) => args.value),
  };
}

beforeEach(() => {
  vi.resetModules();
  localStorage.clear();
});

test("a draft written before the stored ones arrive joins them", async () => {
  const stored = JSON.stringify({ version: 1, value: { old: "kept" } });
  const { saved } = open(({ command }) => (command === "load_state" ? { chatDrafts: stored } : null));
  const state = await import("./interfaceState");
  state.changeKept("chatDrafts", (drafts) => ({ ...drafts, fresh: "new" }));
  await state.flushInterfaceState();
  expect(saved("chatDrafts").map((text) => JSON.parse(text!).value)).toEqual([{ old: "kept", fresh: "new" }]);
});

test("the last word is saved even when it comes while an earlier one is being saved", async () => {
  let release = () => {};
  const slow = new Promise<void>((resolve) => (release = resolve));
  const { saved } = open(({ command }) => (command === "load_state" ? {} : slow));
  const state = await import("./interfaceState");
  await state.loadInterfaceState();
  state.savePlain("theme", "mint");
  const first = state.flushInterfaceState();
  await vi.waitFor(() => expect(saved("theme")).toEqual(["mint"]), 30_000);
  state.savePlain("theme", "ocean");
  release();
  await first;
  await vi.waitFor(() => expect(saved("theme")).toEqual(["mint", "ocean"]), 30_000);
});

test("what stays as it is isn't saved anew", async () => {
  const stored = JSON.stringify({ version: 1, value: { old: "kept" } });
  const { saved } = open(({ command }) => (command === "load_state" ? { chatDrafts: stored } : null));
  const state = await import("./interfaceState");
  await state.loadInterfaceState();
  state.changeKept("chatDrafts", (drafts) => ({ ...drafts }));
  await state.flushInterfaceState();
  expect(saved("chatDrafts")).toEqual([]);
});

test("a page that ends saves everything before it is gone, whatever is still under way", async () => {
  const { saved } = open(({ command }) => (command === "load_state" ? {} : new Promise(() => {})));
  const state = await import("./interfaceState");
  await state.loadInterfaceState();
  state.followPageEnd();
  state.savePlain("theme", "mint");
  void state.flushInterfaceState();
  await Promise.resolve();
  state.savePlain("theme", "ocean");
  state.savePlain("look", "frost");
  window.dispatchEvent(new Event("beforeunload"));
  await Promise.resolve();
  expect([saved("theme"), saved("look")]).toEqual([["mint", "ocean"], ["frost"]]);
});

test("what could not be saved stays, is reported and is saved with the next change", async () => {
  let broken = true;
  const { saved } = open(({ command }) => {
    if (command === "load_state") return {};
    if (broken) throw new Error("Storage unavailable");
  });
  const state = await import("./interfaceState");
  state.savePlain("look", "frost");
  await state.flushInterfaceState();
  expect(state.savingProblem.get()).toMatchObject({ message: "Storage unavailable" });
  broken = false;
  state.savePlain("compactDock", "1");
  await state.flushInterfaceState();
  expect(saved("look")).toEqual(["frost", "frost"]);
  expect(state.savingProblem.get()).toBeUndefined();
});

test("what could not be saved is saved as soon as it is possible, without another change", async () => {
  vi.useFakeTimers();
  let broken = true;
  const { saved } = open(({ command }) => {
    if (command === "load_state") return {};
    if (broken) throw new Error("Could not save local data");
  });
  const state = await import("./interfaceState");
  const problems: unknown[] = [];
  state.savingProblem.subscribe(() => problems.push(state.savingProblem.get()));
  state.savePlain("look", "frost");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(problems).toHaveLength(1);
  broken = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(state.savingProblem.get()).toBeUndefined();
  const { length } = saved("look");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(saved("look")).toHaveLength(length);
  vi.useRealTimers();
});

test("an ordinary browser keeps the state in its own storage", async () => {
  delete window.webkit;
  const state = await import("./interfaceState");
  state.savePlain("lang", "cs");
  await state.flushInterfaceState();
  expect(localStorage.getItem("quarn:lang")).toBe("cs");
});
