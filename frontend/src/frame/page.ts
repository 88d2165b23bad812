import type { LucideIcon } from "lucide-react";
import type { Workspace } from "../bridge/workspace";
import type { later } from "../parts/later";

export interface ViewProps {
  /** What follows the part's name in the address, such as the id of a chat. */
  rest: string[];
}

export interface Part {
  view: ReturnType<typeof later<ViewProps>>;
  /** As fixed texts call it, "Settings › Phone". Without one it has the page's. */
  name?: () => string;
  /** How many things there wait for the person; the dock shows it. */
  useCount?: () => number;
  /** Shown in advanced mode only. */
  advanced?: boolean;
  /** Shown only while this holds, for what few people have. */
  isThere?: (workspace: Workspace) => boolean;
  /** Another page on which people look for it, because fixed texts name it there. A way leads here from it. */
  alsoOn?: string;
}

export interface Page {
  /** Lower-case letters only: the person's choices are stored by it. */
  id: string;
  name: () => string;
  icon: LucideIcon;
  /** By their names in the address, where the first one may be left out. */
  parts: Record<string, Part>;
  /** Everybody has it in the dock, unless they choose. */
  starred?: boolean;
  /** What it is for, in a few words. "More pages" says so. */
  hint?: () => string;
  /** Whether something of the person's is in it: then it stays in the dock, below the starred ones. */
  inUse?: (workspace: Workspace) => boolean;
  /** Always stands at the foot of the dock. */
  foot?: boolean;
  /** Needs nothing from the workspace, so it opens even when that does not. */
  alone?: boolean;
  /** Opens at what is new, not where the person left it. */
  anew?: boolean;
  /** It has more than six parts: they stand in a list at the side, not as tabs. */
  sideParts?: boolean;
}

export const partName = (page: Page, part: Part) => (part.name ?? page.name)();
