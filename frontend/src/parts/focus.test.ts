// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from "vitest";
import { goOnAt, keepFocus } from "./focus";

let stop: () => void;
beforeEach(() => void (stop = keepFocus()));
afterEach(() => stop());

/** Clicks a button, removes it and calls goOnAt() with the next one. Returns that. */
function press(detail: number) {
  document.body.innerHTML = "<button>Remove this one</button><p><button>Remove the next one</button></p>";
  const [first, next] = document.querySelectorAll("button");
  first!.dispatchEvent(new MouseEvent("click", { detail, bubbles: true }));
  first!.remove();
  goOnAt(next);
  return next!;
}

test("what the focus comes to by itself hears neither a second press nor a held key", async () => {
  const next = press(0);
  const isHeard = (repeat = false) =>
    next.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", repeat, bubbles: true, cancelable: true }));
  expect(document.activeElement).toBe(next);
  expect(isHeard()).toBe(false);
  await expect.poll(() => isHeard(), { timeout: 30_000 }).toBe(true);
  expect(isHeard(true)).toBe(false);
});

test("after the mouse, Space scrolls and presses nothing", () => {
  const next = press(1);
  expect(document.activeElement).toBe(next.parentElement);
});
