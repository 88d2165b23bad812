import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";

const isCovered = (element: Element) => {
  const dialog = [...document.querySelectorAll(":modal")].at(-1);
  return dialog !== undefined && !dialog.contains(element);
};

/**
 * What lies behind a dialog takes no focus, and a key for it would reach the dialog. Playwright sends it all the same;
 * from now on it waits until the dialog has gone, as a person does.
 */
export function pressOnlyWhatIsFree(page: Page, patience: number) {
  const locators = Object.getPrototypeOf(page.locator("body")) as Locator;
  const { press } = locators;
  locators.press = async function (this: Locator, ...keys) {
    await expect.poll(() => this.evaluate(isCovered), { timeout: patience }).toBe(false);
    await press.apply(this, keys);
  };
}
