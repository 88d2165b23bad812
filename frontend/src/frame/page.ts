import type { LucideIcon } from "lucide-react";
import type { Workspace } from "../bridge/workspace";
import type { lazyWithPreload } from "../components/lazyWithPreload";

export interface ViewProps {
  /** The address after the part's name, such as the id of a chat. */
  rest: string[];
}

export interface Part {
  view: ReturnType<typeof lazyWithPreload<ViewProps>>;
  /** Name in the page's tabs and in fixed texts such as "Settings › Phone". By default that of the page. */
  name?: () => string;
  /** Number of things that wait for the user. The dock shows it. */
  useCount?: () => number;
  /** Shown in advanced mode only. */
  advanced?: boolean;
  /** Shown only if this returns true. For parts that few users need. */
  isAvailable?: (workspace: Workspace) => boolean;
  /** Id of another page where users look for this part, because fixed texts name it there. That page links to it. */
  alsoOn?: string;
}

export interface Page {
  /** Lowercase letters only, since the user's choices are stored by this id. */
  id: string;
  name: () => string;
  icon: LucideIcon;
  /** Parts by their names in the address, which can omit the first one. */
  parts: Record<string, Part>;
  /** In the dock by default. */
  starred?: boolean;
  /** Says in a few words what the page is for, in the menu "More pages". */
  hint?: () => string;
  /** Whether the user has something in it. Then it is in the dock by default, below the starred pages. */
  inUse?: (workspace: Workspace) => boolean;
  /** Always at the bottom of the dock. */
  atBottom?: boolean;
  /** Needs nothing from the workspace, so it opens even if that doesn't. */
  standalone?: boolean;
  /** Opens at its start, which shows what is new, and not where the user left it. */
  opensAtStart?: boolean;
  /** Lists its parts at the side instead of as tabs. For pages with more than six parts. */
  sideParts?: boolean;
}

export const partName = (page: Page, part: Part) => (part.name ?? page.name)();
