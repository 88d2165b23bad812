import { expect, test } from "vitest";
import { createStore, createLoader } from "./store";

test("of several simultaneous loads, only the latest counts", async () => {
  const store = createStore<{ words?: string; problem?: unknown }>({});
  const answers: ((words: string) => void)[] = [];
  const load = createLoader(store, async () => ({
    words: await new Promise<string>((answer) => answers.push(answer)),
  }));
  const both = [load(), load()];
  answers[1]!("new");
  await both[1];
  answers[0]!("old");
  await both[0];
  expect(store.get()).toEqual({ words: "new" });
});

test("a failed load keeps the old value", async () => {
  const store = createStore<{ words?: string; problem?: unknown }>({ words: "kept" });
  await createLoader(store, () => Promise.reject(new Error("No answer")))();
  expect(store.get()).toMatchObject({ words: "kept", problem: { message: "No answer" } });
});
