import { Images, ListTodo, Pin, PinOff, Search } from "lucide-react";
import { isShown } from "../bridge/runs";
import { useWorkspace } from "../bridge/workspace";
import { BrandSymbol } from "../design/BrandSymbol";
import { IconButton } from "../components/Button";
import { Keys } from "../components/Keys";
import { counted, t } from "../texts";
import css from "./TopBar.module.css";
import { paletteOpen } from "./actions";
import { togglePin, usePins } from "./dockPages";
import { linkTo, navigate, useRoute } from "./route";
import { matchRoute, routeTo } from "./pageLookup";

function Running() {
  const running = useWorkspace(
    ({ tasks }) => Object.values(tasks).filter((task) => task.status === "running" && isShown(task)).length,
  );
  if (running === 0) return null;
  return (
    <span role="status">
      <a className={css.running} href={linkTo("work")}>
        <BrandSymbol size={18} working />
        {counted(
          running,
          ["{0} agent at work", "{0} agents at work"],
          ["{0} agent pracuje", "{0} agenti pracují", "{0} agentů pracuje"],
        )}
      </a>
    </span>
  );
}

export function TopBar() {
  const current = matchRoute(useRoute()).page;
  const pins = usePins();
  const pinned = pins.includes(current);
  const name = current.name();
  return (
    <header className={css.bar}>
      <nav aria-label={t("Pinned pages", "Připnuté stránky")}>
        {(pinned ? pins : [...pins, current]).map((page) => (
          <a key={page.id} href={linkTo(...routeTo(page))} aria-current={page === current ? "page" : undefined}>
            <page.icon aria-hidden />
            <span>{page.name()}</span>
          </a>
        ))}
        <IconButton
          size="small"
          icon={pinned ? PinOff : Pin}
          label={pinned ? t("Unpin {0}", "Odepnout {0}", name) : t("Pin {0}", "Připnout {0}", name)}
          onPress={() => togglePin(current)}
        />
      </nav>
      <Running />
      <IconButton icon={Images} label={t("Vision board", "Nástěnka")} onPress={() => navigate("projects", "boards")} />
      <IconButton
        icon={ListTodo}
        label={t("Tasks", "Úkoly")}
        shortcut="Mod+J"
        onPress={() => navigate("plan", "tasks")}
      />
      <button type="button" className={css.find} onClick={() => paletteOpen.set(true)}>
        <Search aria-hidden />
        <span>{t("Search or do something", "Hledat nebo něco udělat")}</span>
        <Keys shortcut="Mod+K" />
      </button>
    </header>
  );
}
