// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from "vitest";
import { moveFocusTo, restoreLostFocus } from "./focus";

let stop: () => void;
beforeEach(() => void (stop = restoreLostFocus()));
afterEach(() => stop());

/** Clicks a button, removes it and calls moveFocusTo() with the next one. Returns that. */
function press(detail: number) {
  document.body.innerHTML = "<button>Remove this one</button><p><button>Remove the next one</button></p>";
  const [first, next] = document.querySelectorAll("button");
  first!.dispatchEvent(new MouseEvent("click", { detail, bubbles: true }));
  first!.remove();
  moveFocusTo(next);
  return next!;
}

test("an automatically focused button ignores a second key press and a held key", async () => {
  const next = press(0);
  const isKeyAccepted = (repeat = false) =>
    next.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", repeat, bubbles: true, cancelable: true }));
  expect(document.activeElement).toBe(next);
  expect(isKeyAccepted()).toBe(false);
  await expect.poll(() => isKeyAccepted(), { timeout: 30_000 }).toBe(true);
  expect(isKeyAccepted(true)).toBe(false);
});

test("after a mouse click, the focus moves to the surrounding element", () => {
  const next = press(1);
  expect(document.activeElement).toBe(next.parentElement);
});
