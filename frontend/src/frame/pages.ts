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
import { isChannel, takesPosts } from "../bridge/channels";
import { isMailbox } from "../bridge/mailboxes";
import { useUnreadReports } from "../bridge/news";
import { useWaitingPosts } from "../bridge/posts";
import { useProposedSkills } from "../bridge/proposals";
import { isShown } from "../bridge/runs";
import { useStore } from "../bridge/store";
import { useDueTodos } from "../bridge/todos";
import { update } from "../bridge/updates";
import { isWaitingWorkflow, useWaitingWork } from "../bridge/waiting";
import { later } from "../parts/later";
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
      ask: { view: later(() => import("../views/reception")) },
    },
  },
  {
    id: "chat",
    name: () => t("Chats", "Chaty"),
    icon: MessagesSquare,
    starred: true,
    parts: {
      chats: { view: later(() => import("../views/chat")) },
    },
  },
  {
    id: "agents",
    name: () => t("Agents", "Agenti"),
    icon: UsersRound,
    starred: true,
    parts: {
      members: { view: later(() => import("../views/agents")) },
      office: { name: () => t("Office", "Kancelář"), view: later(() => import("../views/office")) },
      gallery: { name: () => t("Gallery", "Galerie"), view: later(() => import("../views/gallery")) },
      skills: { name: () => t("Skills", "Dovednosti"), view: later(() => import("../views/skills")) },
      learned: {
        name: () => t("Learned skills", "Naučené dovednosti"),
        view: later(() => import("../views/together/Learned")),
        useCount: useProposedSkills,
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
      projects: { view: later(() => import("../views/projects")) },
      boards: { name: () => t("Boards", "Nástěnky"), view: later(() => import("../views/boards")) },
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
        view: later(() => import("../views/plan/Tasks")),
        useCount: useDueTodos,
      },
      calendar: { name: () => t("Calendar", "Kalendář"), view: later(() => import("../views/calendars/Agenda")) },
      ideas: { name: () => t("Ideas", "Nápady"), view: later(() => import("../views/plan/Ideas")) },
      plans: { name: () => t("Plans", "Plány"), view: later(() => import("../views/plan/Plans")) },
      journal: { name: () => t("Journal", "Deník"), view: later(() => import("../views/journal")) },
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
    anew: true,
    parts: {
      runs: { view: later(() => import("../views/work")), useCount: useWaitingWork },
      statistics: { name: () => t("Statistics", "Statistiky"), view: later(() => import("../views/statistics")) },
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
        view: later(() => import("../views/schedules")),
        useCount: () => useUnreadReports().length,
      },
      workflows: { name: () => t("Workflows", "Pracovní postupy"), view: later(() => import("../views/workflows")) },
      watched: { name: () => t("Watched pages", "Sledované stránky"), view: later(() => import("../views/watched")) },
      news: { name: () => t("News", "Zprávy"), view: later(() => import("../views/news")) },
    },
  },
  {
    id: "promotion",
    name: () => t("Promotion", "Propagace"),
    hint: () => t("Posts that agents write and you approve", "Příspěvky, které píšou agenti a schvalujete vy"),
    icon: Megaphone,
    inUse: ({ hasMedia, settings }) => hasMedia === true || settings.some((row) => isChannel(row) && takesPosts(row)),
    parts: {
      posts: {
        name: () => t("Posts", "Příspěvky"),
        view: later(() => import("../views/posts")),
        useCount: useWaitingPosts,
      },
      channels: { name: () => t("Channels", "Kanály"), view: later(() => import("../views/channels")) },
      library: { name: () => t("Library", "Knihovna"), view: later(() => import("../views/library")) },
      guides: { name: () => t("Guides", "Návody"), view: later(() => import("../views/guides")) },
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
      people: { name: () => t("People", "Lidé"), view: later(() => import("../views/contacts")) },
      business: {
        name: () => t("Your business", "Vaše firma"),
        view: later(() => import("../views/contacts/Business")),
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
        view: later(() => import("../views/accounts")),
        alsoOn: "settings",
      },
      calendars: {
        name: () => t("Calendars", "Kalendáře"),
        view: later(() => import("../views/calendars")),
        alsoOn: "settings",
      },
      mail: {
        name: () => t("Mail", "Pošta"),
        view: later(() => import("../views/mail")),
        isThere: ({ settings }) => settings.some(isMailbox),
      },
      github: { name: () => "GitHub", view: later(() => import("../views/github")) },
      phone: {
        name: () => t("Phone", "Telefon"),
        view: later(() => import("../views/phone")),
        alsoOn: "settings",
      },
      servers: {
        name: () => t("Tool servers", "Servery nástrojů"),
        view: later(() => import("../views/toolServers")),
      },
      programs: {
        name: () => t("Programs", "Programy"),
        view: later(() => import("../views/localPrograms")),
      },
    },
  },
  {
    id: "help",
    name: () => t("Help", "Nápověda"),
    icon: CircleQuestionMark,
    foot: true,
    alone: true,
    parts: {
      guide: { name: () => t("Guides", "Návody"), view: later(() => import("../views/help")) },
      feedback: { name: () => t("Write to us", "Napište nám"), view: later(() => import("../views/help/Feedback")) },
      updates: {
        name: () => t("Updates", "Aktualizace"),
        view: later(() => import("../views/help/Updates")),
        useCount: () => (useStore(update) ? 1 : 0),
      },
    },
  },
  {
    id: "settings",
    name: () => t("Settings", "Nastavení"),
    icon: SlidersHorizontal,
    foot: true,
    alone: true,
    sideParts: true,
    parts: {
      look: { name: () => t("Appearance", "Vzhled"), view: later(() => import("../views/settings/Appearance")) },
      general: {
        name: () => t("Language and pages", "Jazyk a stránky"),
        view: later(() => import("../views/settings/General")),
      },
      notifications: {
        name: () => t("Notifications", "Oznámení"),
        view: later(() => import("../views/settings/Notifications")),
      },
      dictation: { name: () => t("Dictation", "Diktování"), view: later(() => import("../views/dictation")) },
      folders: { name: () => t("Folders", "Složky"), view: later(() => import("../views/settings/Folders")) },
      import: { name: () => t("Import", "Import"), view: later(() => import("../views/import")) },
      copies: { name: () => t("Backups", "Zálohy"), view: later(() => import("../views/settings/Backups")) },
      lock: { name: () => t("Lock", "Zámek"), view: later(() => import("../views/settings/Lock")) },
      storage: { name: () => t("Storage", "Úložiště"), view: later(() => import("../views/settings/Storage")) },
    },
  },
];

export const pages = map.filter((page) => Object.keys(page.parts).length > 0);

/** Shown at the start, and for addresses that lead nowhere. */
export const firstPage = pages[0]!;
