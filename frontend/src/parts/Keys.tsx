import { t } from "../texts";
import css from "./Keys.module.css";

/** As they stand on the person's keyboard. */
const names = (): Record<string, string> => ({
  Mod: t("Ctrl", "Ctrl"),
  Shift: t("Shift", "Shift"),
  ArrowUp: "↑",
  ArrowDown: "↓",
  ArrowLeft: "←",
  ArrowRight: "→",
  Enter: "↵",
  Escape: "Esc",
});

/** A shortcut such as "Mod+Shift+K", drawn as keys. */
export function Keys({ shortcut }: { shortcut: string }) {
  return (
    <span className={css.keys} aria-hidden="true">
      {shortcut.split("+").map((key) => (
        <kbd key={key}>{names()[key] ?? key}</kbd>
      ))}
    </span>
  );
}
