import { useSyncExternalStore } from "react";
import { interfaceState, savePlain, usePlain } from "../bridge/interfaceState";
import { type View, views } from "./views";

export const useAdvanced = () => usePlain("advancedMode") === "1";
export const isAdvanced = () => interfaceState.get().advancedMode === "1";
export const setAdvanced = (on: boolean) => savePlain("advancedMode", on ? "1" : "0");

export const useCompactDock = () => usePlain("compactDock") === "1";
export const isCompactDock = () => interfaceState.get().compactDock === "1";
export const setCompactDock = (on: boolean) => savePlain("compactDock", on ? "1" : "0");

const narrowWindow = window.matchMedia("(max-width: 960px)");
const followWidth = (change: () => void) => {
  narrowWindow.addEventListener("change", change);
  return () => narrowWindow.removeEventListener("change", change);
};
export const useNarrowWindow = () => useSyncExternalStore(followWidth, () => narrowWindow.matches);

export const offered = (view: View) => !view.advanced || isAdvanced();

const split = (text: string | undefined) => (text ? text.split(",") : []);

/** The pages that stand in the top bar, in the order in which they were pinned. */
export function usePins(): View[] {
  const pins = split(usePlain("topBarPins"));
  return pins.map((id) => views.find((view) => view.id === id)).filter((view) => view !== undefined);
}

export function togglePin(id: string) {
  const pins = split(interfaceState.get().topBarPins);
  savePlain("topBarPins", (pins.includes(id) ? pins.filter((pin) => pin !== id) : [...pins, id]).join(","));
}
