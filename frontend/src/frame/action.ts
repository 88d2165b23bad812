import type { LucideIcon } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { createStore } from "../bridge/store";

/**
 * Something that the user can do from anywhere. The main menu, the shortcuts and the command palette consist of
 * actions.
 */
export interface Action {
  id: string;
  label: () => string;
  /** Shown beside the label in the palette. Says what a thing is whose label is only a name. */
  detail?: string;
  icon?: LucideIcon;
  /** Shown instead of the icon. */
  picture?: ReactNode;
  /** Such as "Mod+Shift+K". Mod is Ctrl or Meta. */
  shortcut?: string;
  /** Also shown in the main menu. */
  menu?: boolean;
  /** The palette shows it only in search results. */
  rare?: boolean;
  checked?: () => boolean;
  available?: () => boolean;
  run: () => unknown;
}

/** Actions of the open view. */
export const viewActions = createStore<Action[]>([]);

/** Adds actions while the calling component is shown. Create the list outside the component or memoize it. */
export function useActions(actions: Action[]) {
  useEffect(() => {
    viewActions.set((current) => [...actions, ...current]);
    return () => viewActions.set((current) => current.filter((action) => !actions.includes(action)));
  }, [actions]);
}
