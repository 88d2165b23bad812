import { expect, test } from "vitest";
import { createStore, loaderOf } from "./store";

test("of several answers on their way the last question counts, whichever comes first", async () => {
  const store = createStore<{ words?: string; problem?: unknown }>({});
  const answers: ((words: string) => void)[] = [];
  const load = loaderOf(store, async () => ({ words: await new Promise<string>((answer) => answers.push(answer)) }));
  const both = [load(), load()];
  answers[1]!("new");
  await both[1];
  answers[0]!("old");
  await both[0];
  expect(store.get()).toEqual({ words: "new" });
});

test("what was there stays when the next question fails", async () => {
  const store = createStore<{ words?: string; problem?: unknown }>({ words: "kept" });
  await loaderOf(store, () => Promise.reject(new Error("No answer")))();
  expect(store.get()).toMatchObject({ words: "kept", problem: { message: "No answer" } });
});
