import { useSyncExternalStore } from "react";
import { interfaceState, savePreference, usePreference } from "../bridge/interfaceState";
import { workspace } from "../bridge/workspace";
import type { Page, Part } from "./page";

export const useAdvanced = () => usePreference("advancedMode") === "1";
export const isAdvanced = () => interfaceState.get().advancedMode === "1";
export const setAdvanced = (on: boolean) => savePreference("advancedMode", on ? "1" : "0");

export const useCompactDock = () => usePreference("compactDock") === "1";
export const isCompactDock = () => interfaceState.get().compactDock === "1";
export const setCompactDock = (on: boolean) => savePreference("compactDock", on ? "1" : "0");

/** Returns a hook that tells whether the window has at most this width. */
export function createMaxWidthHook(pixels: number) {
  const query = window.matchMedia(`(max-width: ${pixels}px)`);
  const subscribe = (change: () => void) => {
    query.addEventListener("change", change);
    return () => query.removeEventListener("change", change);
  };
  return () => useSyncExternalStore(subscribe, () => query.matches);
}
export const useNarrowWindow = createMaxWidthHook(960);
/** Only tiling window managers make the window narrower than 800 pixels. */
const useTiledWindow = createMaxWidthHook(700);

/** Whether the parts of a page are listed at its side. */
export const useSideParts = ({ sideParts }: Page) => !useTiledWindow() && sideParts === true;

/** Returns the parts of a page that are currently offered, with their names in the address. */
export const partsOf = (page: Page): [name: string, part: Part][] =>
  Object.entries(page.parts).filter(
    ([, { advanced, isAvailable }]) => (!advanced || isAdvanced()) && (!isAvailable || isAvailable(workspace.get())),
  );
