import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";

const isCovered = (element: Element) => {
  const dialog = [...document.querySelectorAll(":modal")].at(-1);
  const isBehind = dialog !== undefined && !dialog.contains(element);
  return isBehind || element.matches(":disabled") || element.closest("[data-unsettled]") !== null;
};

/**
 * Makes `press()` wait until an element can take a key press, as a user does. By itself, Playwright also presses keys
 * on elements behind a dialog, where the dialog receives them, on answers that have just appeared and ignore them, and
 * on disabled buttons.
 */
export function waitForPressable(page: Page, timeout: number) {
  const locators = Object.getPrototypeOf(page.locator("body")) as Locator;
  const { press } = locators;
  locators.press = async function (this: Locator, ...keys) {
    await expect.poll(() => this.evaluate(isCovered), { timeout }).toBe(false);
    await press.apply(this, keys);
  };
}
