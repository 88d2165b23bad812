import {
  ArrowLeft,
  CalendarClock,
  Command,
  FolderPlus,
  ListTodo,
  LockKeyhole,
  MessageCirclePlus,
  Moon,
  PanelLeft,
  Pin,
  UserRoundPlus,
  Wand2,
} from "lucide-react";
import { savePreference } from "../bridge/interfaceState";
import { createStore } from "../bridge/store";
import { report } from "../components/Toast";
import { t } from "../texts";
import { type Action, viewActions } from "./action";
import { canLock, isLocked, lock } from "./lock";
import { isAdvanced, isCompactDock, partsOf, setAdvanced, setCompactDock } from "./modes";
import { dockPages, offeredPages, toggleInDock, togglePin } from "./dockPages";
import { partName } from "./page";
import { currentRoute, navigate, navigateToField } from "./route";
import { matchRoute, routeTo } from "./pageLookup";

export const paletteOpen = createStore(false);

const globalActions: Action[] = [
  {
    id: "palette",
    label: () => t("Search or do something", "Hledat nebo něco udělat"),
    icon: Command,
    shortcut: "Mod+K",
    menu: true,
    run: () => paletteOpen.set((open) => !open),
  },
  {
    id: "new-chat",
    label: () => t("New chat", "Nový chat"),
    icon: MessageCirclePlus,
    shortcut: "Mod+N",
    run: () => navigateToField("textarea", "chat", "new"),
  },
  {
    id: "tasks",
    label: () => t("Tasks", "Úkoly"),
    icon: ListTodo,
    shortcut: "Mod+J",
    run: () => navigateToField("form input", "plan", "tasks"),
  },
  {
    id: "new-agent",
    label: () => t("New agent", "Nový agent"),
    icon: UserRoundPlus,
    run: () => navigate("agents", "new"),
  },
  {
    id: "new-project",
    label: () => t("New project", "Nový projekt"),
    icon: FolderPlus,
    run: () => navigate("projects", "new"),
  },
  {
    id: "new-schedule",
    label: () => t("New schedule", "Nový rozvrh"),
    icon: CalendarClock,
    run: () => navigate("catalog", "scheduled", "new"),
  },
  {
    id: "lock",
    label: () => t("Lock now", "Zamknout hned"),
    icon: LockKeyhole,
    menu: true,
    available: canLock,
    run: lock,
  },
  {
    id: "back",
    label: () => t("Back to the previous page", "Zpět na předchozí stránku"),
    icon: ArrowLeft,
    shortcut: "Alt+ArrowLeft",
    run: () => history.back(),
  },
  {
    id: "pin",
    label: () => t("Pin this page to the top bar", "Připnout tuto stránku na horní lištu"),
    icon: Pin,
    run: () => togglePin(matchRoute(currentRoute()).page),
  },
  {
    id: "in-dock",
    label: () => t("Add this page to the dock, or remove it", "Přidat tuto stránku do doku, nebo ji odebrat"),
    icon: PanelLeft,
    available: () => !matchRoute(currentRoute()).page.atBottom,
    run: () => toggleInDock(matchRoute(currentRoute()).page),
  },
  {
    id: "compact-dock",
    label: () => t("Narrow dock", "Úzký dok"),
    icon: PanelLeft,
    shortcut: "Mod+B",
    menu: true,
    checked: isCompactDock,
    run: () => setCompactDock(!isCompactDock()),
  },
  {
    id: "advanced-mode",
    label: () => t("Advanced mode", "Pokročilý režim"),
    icon: Wand2,
    menu: true,
    checked: isAdvanced,
    run: () => setAdvanced(!isAdvanced()),
  },
  {
    id: "light-dark",
    label: () => t("Switch between light and dark", "Přepnout světlý a tmavý vzhled"),
    icon: Moon,
    shortcut: "Mod+Shift+L",
    menu: true,
    run: () =>
      savePreference("theme", getComputedStyle(document.documentElement).colorScheme === "dark" ? "light" : "dark"),
  },
];

/** Opens a page and moves the focus into it, to the text field if there is one. */
function navigateAndFocusPage(...to: Parameters<typeof navigate>) {
  navigate(...to);
  requestAnimationFrame(() => {
    const page = document.querySelector<HTMLElement>("main");
    if (page?.contains(document.activeElement) && document.activeElement !== page) return;
    (page?.querySelector<HTMLElement>("textarea") ?? page)?.focus();
  });
}

const fixedKeys: Record<string, string> = { settings: "Mod+,", help: "F1" };

/**
 * Returns actions that open the pages and their parts. The shortcut of the first nine pages in the dock is their
 * number.
 */
function pageActions(): Action[] {
  const dock = dockPages().slice(0, 9);
  return offeredPages().flatMap((page) => {
    const { id, icon, name } = page;
    const parts = partsOf(page);
    const number = dock.indexOf(page) + 1;
    return [
      {
        id: `go-${id}`,
        label: () => t("Go to {0}", "Přejít na {0}", name()),
        icon,
        shortcut: fixedKeys[id] ?? (number ? `Mod+${number}` : undefined),
        run: () => navigateAndFocusPage(...routeTo(page)),
      },
      ...parts
        .filter(([, { name }]) => name)
        .map(([inside, part]) => ({
          id: `go-${id}-${inside}`,
          label: () => t("Go to {0}", "Přejít na {0}", `${name()} › ${partName(page, part)}`),
          icon,
          run: () => navigateAndFocusPage(id, inside),
        })),
    ];
  });
}

export const allActions = () =>
  [...viewActions.get(), ...globalActions, ...pageActions()].filter(({ available }) => available?.() ?? true);

export function runAction(action: Action) {
  try {
    const outcome = action.run();
    if (outcome instanceof Promise) outcome.catch(report);
  } catch (problem) {
    report(problem);
  }
}

export function matchesShortcut(
  shortcut: string,
  event: Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">,
): boolean {
  const keys = shortcut.split("+");
  const key = keys.at(-1)!.toLowerCase();
  const held = (name: string) => keys.includes(name);
  // Digits are recognized by the position of the key, since many keyboards need Shift for them.
  const pressed = /^\d$/.test(key) ? event.code === `Digit${key}` : event.key.toLowerCase() === key;
  return (
    pressed &&
    held("Mod") === (event.ctrlKey || event.metaKey) &&
    held("Shift") === event.shiftKey &&
    held("Alt") === event.altKey
  );
}

export function handleShortcuts(): () => void {
  const press = (event: KeyboardEvent) => {
    if (isLocked()) return;
    const inDialog = document.querySelector("dialog[open]") !== null;
    const action = allActions().find(({ shortcut }) => shortcut && matchesShortcut(shortcut, event));
    if (!action || event.defaultPrevented || (inDialog && action.id !== "palette")) return;
    event.preventDefault();
    runAction(action);
  };
  window.addEventListener("keydown", press);
  return () => window.removeEventListener("keydown", press);
}
