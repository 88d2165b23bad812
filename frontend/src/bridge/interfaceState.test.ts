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

test("a draft written before the stored drafts are loaded is added to them", async () => {
  const stored = JSON.stringify({ version: 1, value: { old: "kept" } });
  const { saved } = open(({ command }) => (command === "load_state" ? { chatDrafts: stored } : null));
  const state = await import("./interfaceState");
  state.changeStoredValue("chatDrafts", (drafts) => ({ ...drafts, fresh: "new" }));
  await state.flushInterfaceState();
  expect(saved("chatDrafts").map((text) => JSON.parse(text!).value)).toEqual([{ old: "kept", fresh: "new" }]);
});

test("a change made during a save is saved afterwards", async () => {
  let release = () => {};
  const slow = new Promise<void>((resolve) => (release = resolve));
  const { saved } = open(({ command }) => (command === "load_state" ? {} : slow));
  const state = await import("./interfaceState");
  await state.loadInterfaceState();
  state.savePreference("theme", "mint");
  const first = state.flushInterfaceState();
  await vi.waitFor(() => expect(saved("theme")).toEqual(["mint"]), 30_000);
  state.savePreference("theme", "ocean");
  release();
  await first;
  await vi.waitFor(() => expect(saved("theme")).toEqual(["mint", "ocean"]), 30_000);
});

test("unchanged values are not saved again", async () => {
  const stored = JSON.stringify({ version: 1, value: { old: "kept" } });
  const { saved } = open(({ command }) => (command === "load_state" ? { chatDrafts: stored } : null));
  const state = await import("./interfaceState");
  await state.loadInterfaceState();
  state.changeStoredValue("chatDrafts", (drafts) => ({ ...drafts }));
  await state.flushInterfaceState();
  expect(saved("chatDrafts")).toEqual([]);
});

test("a closing page saves all changes immediately, even during another save", async () => {
  const { saved } = open(({ command }) => (command === "load_state" ? {} : new Promise(() => {})));
  const state = await import("./interfaceState");
  await state.loadInterfaceState();
  state.flushOnPageHide();
  state.savePreference("theme", "mint");
  void state.flushInterfaceState();
  await Promise.resolve();
  state.savePreference("theme", "ocean");
  state.savePreference("look", "frost");
  window.dispatchEvent(new Event("beforeunload"));
  await Promise.resolve();
  expect([saved("theme"), saved("look")]).toEqual([["mint", "ocean"], ["frost"]]);
});

test("a failed save is reported and repeated with the next change", async () => {
  let broken = true;
  const { saved } = open(({ command }) => {
    if (command === "load_state") return {};
    if (broken) throw new Error("Storage unavailable");
  });
  const state = await import("./interfaceState");
  state.savePreference("look", "frost");
  await state.flushInterfaceState();
  expect(state.savingProblem.get()).toMatchObject({ message: "Storage unavailable" });
  broken = false;
  state.savePreference("compactDock", "1");
  await state.flushInterfaceState();
  expect(saved("look")).toEqual(["frost", "frost"]);
  expect(state.savingProblem.get()).toBeUndefined();
});

test("a failed save is retried without another change", async () => {
  vi.useFakeTimers();
  let broken = true;
  const { saved } = open(({ command }) => {
    if (command === "load_state") return {};
    if (broken) throw new Error("Could not save local data");
  });
  const state = await import("./interfaceState");
  const problems: unknown[] = [];
  state.savingProblem.subscribe(() => problems.push(state.savingProblem.get()));
  state.savePreference("look", "frost");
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

test("a browser saves the state in localStorage", async () => {
  delete window.webkit;
  const state = await import("./interfaceState");
  state.savePreference("lang", "cs");
  await state.flushInterfaceState();
  expect(localStorage.getItem("quarn:lang")).toBe("cs");
});
