import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";

const isCovered = (element: Element) => {
  const dialog = [...document.querySelectorAll(":modal")].at(-1);
  const isBehind = dialog !== undefined && !dialog.contains(element);
  return isBehind || element.matches(":disabled") || element.closest("[data-unsettled]") !== null;
};

/**
 * What lies behind a dialog takes no focus, and a key for it would reach the dialog; answers that have just appeared
 * take no press, nor do buttons that still wait for something. Playwright sends it all the same; from now on it waits
 * until the element is free, as a person does.
 */
export function pressOnlyWhatIsFree(page: Page, patience: number) {
  const locators = Object.getPrototypeOf(page.locator("body")) as Locator;
  const { press } = locators;
  locators.press = async function (this: Locator, ...keys) {
    await expect.poll(() => this.evaluate(isCovered), { timeout: patience }).toBe(false);
    await press.apply(this, keys);
  };
}
