import { t } from "../texts";
import css from "./Keys.module.css";

/** Labels of the keys in the user's language. */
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

/** Shows a shortcut such as "Mod+Shift+K" as keys. */
export function Keys({ shortcut }: { shortcut: string }) {
  return (
    <span className={css.keys} aria-hidden="true">
      {shortcut.split("+").map((key) => (
        <kbd key={key}>{names()[key] ?? key}</kbd>
      ))}
    </span>
  );
}
