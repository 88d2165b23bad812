import { useSyncExternalStore } from "react";
import { interfaceState, savePlain, usePlain } from "../bridge/interfaceState";
import { type Workspace, useWorkspace, workspace } from "../bridge/workspace";
import { type Page, type Part, pages } from "./pages";
import { pageOf } from "./place";

export const useAdvanced = () => usePlain("advancedMode") === "1";
export const isAdvanced = () => interfaceState.get().advancedMode === "1";
export const setAdvanced = (on: boolean) => savePlain("advancedMode", on ? "1" : "0");

export const useCompactDock = () => usePlain("compactDock") === "1";
export const isCompactDock = () => interfaceState.get().compactDock === "1";
export const setCompactDock = (on: boolean) => savePlain("compactDock", on ? "1" : "0");

/** A hook that tells whether the window is at most so wide. */
export function atMost(pixels: number) {
  const query = window.matchMedia(`(max-width: ${pixels}px)`);
  const follow = (change: () => void) => {
    query.addEventListener("change", change);
    return () => query.removeEventListener("change", change);
  };
  return () => useSyncExternalStore(follow, () => query.matches);
}
export const useNarrowWindow = atMost(960);

/** The parts of a page that are shown at the moment, by their names in the address. */
export const partsOf = (page: Page): [name: string, part: Part][] =>
  Object.entries(page.parts).filter(
    ([, { advanced, isThere }]) => (!advanced || isAdvanced()) && (!isThere || isThere(workspace.get())),
  );

export const offeredPages = () => pages.filter((page) => partsOf(page).length > 0);

const split = (text: string | undefined) => (text ? text.split(",") : []);

/** The pages that stand in the top bar, in the order in which they were pinned. */
export function usePins(): Page[] {
  const pins = split(usePlain("topBarPins")).map(pageOf);
  return [...new Set(pins)].filter((page) => page !== undefined);
}

/** Names that lead to no page today stay in the list: another version may know them. */
const toggled = (list: string[], page: Page) => {
  const others = list.filter((id) => pageOf(id) !== page);
  return (others.length < list.length ? others : [...list, page.id]).join(",");
};

export const togglePin = (page: Page) => savePlain("topBarPins", toggled(split(interfaceState.get().topBarPins), page));

/**
 * The pages that always stand in the dock, in the order of the map. Until the person chooses, those are the starred ones
 * and what they use; a last one that would be left stands there, too.
 */
function inDock(stored: string | undefined, workspace: Workspace): Page[] {
  const ids = split(stored);
  const known = ids.map(pageOf);
  const offered = offeredPages().filter(({ foot }) => !foot);
  if (stored !== undefined && (ids.length === 0 || known.some(Boolean)))
    return offered.filter((page) => known.includes(page));
  const used = offered.filter(({ starred, inUse }) => starred || inUse?.(workspace));
  return used.length === offered.length - 1 ? offered : used;
}

export const dockPages = () => inDock(interfaceState.get().dockScreens, workspace.get());

export function useDockPages(): Page[] {
  const stored = usePlain("dockScreens");
  return useWorkspace((workspace) => inDock(stored, workspace));
}

export function toggleInDock(page: Page) {
  const stored = split(interfaceState.get().dockScreens);
  const list = stored.some(pageOf) ? stored : [...stored, ...dockPages().map(({ id }) => id)];
  savePlain("dockScreens", toggled(list, page));
  savePlain("dockScreensVersion", "2");
}
