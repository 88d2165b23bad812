import {
  BookUser,
  CalendarCheck,
  CircleQuestionMark,
  ConciergeBell,
  FolderKanban,
  LayoutGrid,
  ListChecks,
  Megaphone,
  MessagesSquare,
  Plug,
  SlidersHorizontal,
  UsersRound,
} from "lucide-react";
import { isChannel, acceptsPosts } from "../bridge/channels";
import { isMailbox } from "../bridge/mailboxes";
import { useUnreadReports } from "../bridge/unread";
import { useWaitingPostCount } from "../bridge/posts";
import { useSkillProposalCount } from "../bridge/proposals";
import { isShown } from "../bridge/runs";
import { useStore } from "../bridge/store";
import { useDueTodoCount } from "../bridge/todos";
import { availableUpdate } from "../bridge/updates";
import { isWaitingWorkflow, useWaitingWorkCount } from "../bridge/waiting";
import { lazyWithPreload } from "../components/lazyWithPreload";
import { t } from "../texts";
import type { Page } from "./page";

/**
 * All pages of the window and their parts. A new part is a folder in `views` and one entry here. Pages without parts
 * are not shown.
 */
const map: Page[] = [
  {
    id: "reception",
    name: () => t("Reception", "Recepce"),
    icon: ConciergeBell,
    starred: true,
    parts: {
      ask: { view: lazyWithPreload(() => import("../views/reception")) },
    },
  },
  {
    id: "chat",
    name: () => t("Chats", "Chaty"),
    icon: MessagesSquare,
    starred: true,
    parts: {
      chats: { view: lazyWithPreload(() => import("../views/chat")) },
    },
  },
  {
    id: "agents",
    name: () => t("Agents", "Agenti"),
    icon: UsersRound,
    starred: true,
    parts: {
      members: { view: lazyWithPreload(() => import("../views/agents")) },
      office: { name: () => t("Office", "Kancelář"), view: lazyWithPreload(() => import("../views/office")) },
      gallery: { name: () => t("Gallery", "Galerie"), view: lazyWithPreload(() => import("../views/gallery")) },
      skills: { name: () => t("Skills", "Dovednosti"), view: lazyWithPreload(() => import("../views/skills")) },
      learned: {
        name: () => t("Learned skills", "Naučené dovednosti"),
        view: lazyWithPreload(() => import("../views/runResults/LearnedSkills")),
        useCount: useSkillProposalCount,
        alsoOn: "settings",
      },
    },
  },
  {
    id: "projects",
    name: () => t("Projects", "Projekty"),
    icon: FolderKanban,
    starred: true,
    parts: {
      projects: { view: lazyWithPreload(() => import("../views/projects")) },
      boards: { name: () => t("Boards", "Nástěnky"), view: lazyWithPreload(() => import("../views/boards")) },
    },
  },
  {
    id: "plan",
    name: () => t("Plan", "Plán"),
    icon: CalendarCheck,
    starred: true,
    parts: {
      tasks: {
        name: () => t("Tasks", "Úkoly"),
        view: lazyWithPreload(() => import("../views/plan/Tasks")),
        useCount: useDueTodoCount,
      },
      calendar: {
        name: () => t("Calendar", "Kalendář"),
        view: lazyWithPreload(() => import("../views/calendars/Agenda")),
      },
      ideas: { name: () => t("Ideas", "Nápady"), view: lazyWithPreload(() => import("../views/plan/Ideas")) },
      plans: { name: () => t("Plans", "Plány"), view: lazyWithPreload(() => import("../views/plan/Plans")) },
      journal: { name: () => t("Journal", "Deník"), view: lazyWithPreload(() => import("../views/journal")) },
    },
  },
  {
    id: "work",
    name: () => t("Work", "Práce"),
    hint: () => t("What agents do now, what waits and what is done", "Co agenti dělají, co čeká a co je hotové"),
    icon: ListChecks,
    inUse: ({ tasks, settings }) =>
      Object.values(tasks).some((task) => isShown(task) && (task.agentId || task.status === "waiting-approval")) ||
      settings.some(isWaitingWorkflow),
    opensAtStart: true,
    parts: {
      runs: { view: lazyWithPreload(() => import("../views/work")), useCount: useWaitingWorkCount },
      statistics: {
        name: () => t("Statistics", "Statistiky"),
        view: lazyWithPreload(() => import("../views/statistics")),
      },
    },
  },
  {
    id: "catalog",
    name: () => t("Catalog", "Katalog"),
    hint: () => t("What runs by itself, such as a morning briefing", "Co běží samo, třeba ranní přehled"),
    icon: LayoutGrid,
    inUse: ({ settings }) => settings.some(({ id }) => id.startsWith("schedule:") || id.startsWith("workflow:")),
    parts: {
      scheduled: {
        name: () => t("Scheduled", "Naplánované"),
        view: lazyWithPreload(() => import("../views/schedules")),
        useCount: () => useUnreadReports().length,
      },
      workflows: {
        name: () => t("Workflows", "Pracovní postupy"),
        view: lazyWithPreload(() => import("../views/workflows")),
      },
      watched: {
        name: () => t("Watched pages", "Sledované stránky"),
        view: lazyWithPreload(() => import("../views/watched")),
      },
      news: { name: () => t("News", "Zprávy"), view: lazyWithPreload(() => import("../views/news")) },
    },
  },
  {
    id: "promotion",
    name: () => t("Promotion", "Propagace"),
    hint: () => t("Posts that agents write and you approve", "Příspěvky, které píšou agenti a schvalujete vy"),
    icon: Megaphone,
    inUse: ({ hasMedia, settings }) => hasMedia === true || settings.some((row) => isChannel(row) && acceptsPosts(row)),
    parts: {
      posts: {
        name: () => t("Posts", "Příspěvky"),
        view: lazyWithPreload(() => import("../views/posts")),
        useCount: useWaitingPostCount,
      },
      channels: { name: () => t("Channels", "Kanály"), view: lazyWithPreload(() => import("../views/channels")) },
      library: { name: () => t("Library", "Knihovna"), view: lazyWithPreload(() => import("../views/library")) },
      guides: { name: () => t("Guides", "Návody"), view: lazyWithPreload(() => import("../views/guides")) },
    },
  },
  {
    id: "contacts",
    name: () => t("Contacts", "Kontakty"),
    hint: () => t("People, companies and your business", "Lidé, firmy a vaše podnikání"),
    icon: BookUser,
    inUse: ({ settings }) =>
      settings.some(
        ({ id, items }) =>
          id === "business-profile" || (id === "business-contacts" && Array.isArray(items) && items.length > 0),
      ),
    parts: {
      people: { name: () => t("People", "Lidé"), view: lazyWithPreload(() => import("../views/contacts")) },
      business: {
        name: () => t("Your business", "Vaše firma"),
        view: lazyWithPreload(() => import("../views/contacts/Business")),
      },
    },
  },
  {
    id: "connections",
    name: () => t("Connections", "Propojení"),
    hint: () => t("AI accounts, calendars and your phone", "Účty AI, kalendáře a váš telefon"),
    icon: Plug,
    sideParts: true,
    parts: {
      accounts: {
        name: () => t("Accounts & Providers", "Účty a poskytovatelé"),
        view: lazyWithPreload(() => import("../views/accounts")),
        alsoOn: "settings",
      },
      calendars: {
        name: () => t("Calendars", "Kalendáře"),
        view: lazyWithPreload(() => import("../views/calendars")),
        alsoOn: "settings",
      },
      mail: {
        name: () => t("Mail", "Pošta"),
        view: lazyWithPreload(() => import("../views/mail")),
        isAvailable: ({ settings }) => settings.some(isMailbox),
      },
      github: { name: () => "GitHub", view: lazyWithPreload(() => import("../views/github")) },
      phone: {
        name: () => t("Phone", "Telefon"),
        view: lazyWithPreload(() => import("../views/phone")),
        alsoOn: "settings",
      },
      servers: {
        name: () => t("Tool servers", "Servery nástrojů"),
        view: lazyWithPreload(() => import("../views/toolServers")),
      },
      programs: {
        name: () => t("Programs", "Programy"),
        view: lazyWithPreload(() => import("../views/localPrograms")),
      },
    },
  },
  {
    id: "help",
    name: () => t("Help", "Nápověda"),
    icon: CircleQuestionMark,
    atBottom: true,
    standalone: true,
    parts: {
      guide: { name: () => t("Guides", "Návody"), view: lazyWithPreload(() => import("../views/help")) },
      feedback: {
        name: () => t("Write to us", "Napište nám"),
        view: lazyWithPreload(() => import("../views/help/Feedback")),
      },
      updates: {
        name: () => t("Updates", "Aktualizace"),
        view: lazyWithPreload(() => import("../views/help/Updates")),
        useCount: () => (useStore(availableUpdate) ? 1 : 0),
      },
    },
  },
  {
    id: "settings",
    name: () => t("Settings", "Nastavení"),
    icon: SlidersHorizontal,
    atBottom: true,
    standalone: true,
    sideParts: true,
    parts: {
      look: {
        name: () => t("Appearance", "Vzhled"),
        view: lazyWithPreload(() => import("../views/settings/Appearance")),
      },
      general: {
        name: () => t("Language and pages", "Jazyk a stránky"),
        view: lazyWithPreload(() => import("../views/settings/General")),
      },
      notifications: {
        name: () => t("Notifications", "Oznámení"),
        view: lazyWithPreload(() => import("../views/settings/Notifications")),
      },
      dictation: { name: () => t("Dictation", "Diktování"), view: lazyWithPreload(() => import("../views/dictation")) },
      folders: { name: () => t("Folders", "Složky"), view: lazyWithPreload(() => import("../views/settings/Folders")) },
      import: { name: () => t("Import", "Import"), view: lazyWithPreload(() => import("../views/import")) },
      copies: { name: () => t("Backups", "Zálohy"), view: lazyWithPreload(() => import("../views/settings/Backups")) },
      lock: { name: () => t("Lock", "Zámek"), view: lazyWithPreload(() => import("../views/settings/Lock")) },
      storage: {
        name: () => t("Storage", "Úložiště"),
        view: lazyWithPreload(() => import("../views/settings/Storage")),
      },
    },
  },
];

export const pages = map.filter((page) => Object.keys(page.parts).length > 0);

/** Shown at the start, and for addresses that lead nowhere. */
export const firstPage = pages[0]!;
