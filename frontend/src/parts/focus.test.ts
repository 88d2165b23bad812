// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { handOn } from "./focus";

test("what the focus comes to by itself hears neither a second press nor a held key", async () => {
  document.body.innerHTML = "<button>Remove the next one</button>";
  const next = document.querySelector("button")!;
  const isHeard = (repeat = false) =>
    next.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", repeat, bubbles: true, cancelable: true }));
  handOn(next);
  expect(document.activeElement).toBe(next);
  expect(isHeard()).toBe(false);
  await expect.poll(() => isHeard(), { timeout: 30_000 }).toBe(true);
  expect(isHeard(true)).toBe(false);
});
