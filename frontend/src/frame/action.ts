import type { LucideIcon } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { createStore } from "../bridge/store";

/** Something the person can do from anywhere. The main menu, the shortcuts and the command palette are built from these. */
export interface Action {
  id: string;
  label: () => string;
  /** Tells in the palette what it is, where the label is only a name. */
  detail?: string;
  icon?: LucideIcon;
  /** Stands in the icon's place. */
  picture?: ReactNode;
  /** Such as "Mod+Shift+K"; Mod is Ctrl. */
  shortcut?: string;
  /** Stands in the main menu too. */
  menu?: boolean;
  /** The palette has it only for those who search for it. */
  rare?: boolean;
  checked?: () => boolean;
  available?: () => boolean;
  run: () => unknown;
}

/** Those of the view that is open. */
export const ofTheView = createStore<Action[]>([]);

/** Adds actions for as long as the calling component is shown. Keep the list outside the component or memoise it. */
export function useActions(actions: Action[]) {
  useEffect(() => {
    ofTheView.set((current) => [...actions, ...current]);
    return () => ofTheView.set((current) => current.filter((action) => !actions.includes(action)));
  }, [actions]);
}
