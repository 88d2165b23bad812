import {
  CircleQuestionMark,
  ConciergeBell,
  FolderKanban,
  ListChecks,
  type LucideIcon,
  MessagesSquare,
  Plug,
  SlidersHorizontal,
  UsersRound,
} from "lucide-react";
import { useWaitingRuns } from "../bridge/waiting";
import { later } from "../parts/later";
import { t } from "../texts";
import { wayBack } from "./place";

export interface ViewProps {
  /** What follows the view's name in the address, such as the id of a chat. */
  rest: string[];
}

export interface View {
  /** Lower-case letters only: the person's pins are stored by it. */
  id: string;
  name: () => string;
  icon: LucideIcon;
  page: ReturnType<typeof later<ViewProps>>;
  /** Shown in advanced mode only. */
  advanced?: boolean;
  /** Needs nothing from the workspace, so it opens even when that does not. */
  alone?: boolean;
  /** How many things there wait for the person; the dock shows it. */
  useCount?: () => number;
  /** Stands at the foot of the dock. */
  foot?: boolean;
  /** Opens at what is new, not where the person left it. */
  anew?: boolean;
}

/** Every view, in the order of the dock. The first one opens at the start. */
export const views: View[] = [
  {
    id: "reception",
    name: () => t("Reception", "Recepce"),
    icon: ConciergeBell,
    page: later(() => import("../views/reception")),
  },
  {
    id: "chat",
    name: () => t("Chats", "Chaty"),
    icon: MessagesSquare,
    page: later(() => import("../views/chat")),
  },
  {
    id: "work",
    name: () => t("Work", "Práce"),
    icon: ListChecks,
    page: later(() => import("../views/work")),
    anew: true,
    useCount: () => useWaitingRuns().length,
  },
  {
    id: "agents",
    name: () => t("Agents", "Agenti"),
    icon: UsersRound,
    page: later(() => import("../views/agents")),
  },
  {
    id: "projects",
    name: () => t("Projects", "Projekty"),
    icon: FolderKanban,
    page: later(() => import("../views/projects")),
  },
  {
    id: "accounts",
    name: () => t("Accounts", "Účty"),
    icon: Plug,
    page: later(() => import("../views/accounts")),
  },
  {
    id: "help",
    name: () => t("Help", "Nápověda"),
    icon: CircleQuestionMark,
    page: later(() => import("../views/help")),
    foot: true,
    alone: true,
  },
  {
    id: "settings",
    name: () => t("Settings", "Nastavení"),
    icon: SlidersHorizontal,
    page: later(() => import("../views/settings")),
    foot: true,
    alone: true,
  },
];

export const firstView = views[0]!;

/** Where the dock, the pins and the shortcuts of a view lead. */
export const wayTo = ({ id, anew }: View): [view: string, ...rest: string[]] => [id, ...(anew ? [] : wayBack(id))];
