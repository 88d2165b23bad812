import { Pin, PinOff, Search } from "lucide-react";
import { isShown } from "../bridge/runs";
import { useWorkspace } from "../bridge/workspace";
import { Symbol } from "../design/Symbol";
import { IconButton } from "../parts/Button";
import { Keys } from "../parts/Keys";
import { counted, t } from "../texts";
import css from "./TopBar.module.css";
import { paletteOpen } from "./actions";
import { togglePin, usePins } from "./modes";
import { address, usePlace } from "./place";
import { firstView, views, wayTo } from "./views";

function Running() {
  const running = useWorkspace(
    ({ tasks }) => Object.values(tasks).filter((task) => task.status === "running" && isShown(task)).length,
  );
  if (running === 0) return null;
  return (
    <span role="status">
      <a className={css.running} href={address("work")}>
        <Symbol size={18} working />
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
  const place = usePlace();
  const pins = usePins();
  const current = views.find(({ id }) => id === place.view) ?? firstView;
  const pinned = pins.includes(current);
  const name = current.name();
  return (
    <header className={css.bar}>
      <nav aria-label={t("Pinned pages", "Připnuté stránky")}>
        {(pinned ? pins : [...pins, current]).map((view) => (
          <a key={view.id} href={address(...wayTo(view))} aria-current={view === current ? "page" : undefined}>
            <view.icon aria-hidden />
            <span>{view.name()}</span>
          </a>
        ))}
        <IconButton
          size="small"
          icon={pinned ? PinOff : Pin}
          label={pinned ? t("Unpin {0}", "Odepnout {0}", name) : t("Pin {0}", "Připnout {0}", name)}
          onPress={() => togglePin(current.id)}
        />
      </nav>
      <Running />
      <button type="button" className={css.find} onClick={() => paletteOpen.set(true)}>
        <Search aria-hidden />
        <span>{t("Find a command", "Najít příkaz")}</span>
        <Keys shortcut="Mod+K" />
      </button>
    </header>
  );
}
