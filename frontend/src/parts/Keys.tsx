import css from "./Keys.module.css";

const names: Record<string, string> = {
  Mod: "Ctrl",
  ArrowUp: "↑",
  ArrowDown: "↓",
  ArrowLeft: "←",
  ArrowRight: "→",
  Enter: "↵",
  Escape: "Esc",
};

/** A shortcut such as "Mod+Shift+K", drawn as keys. */
export function Keys({ shortcut }: { shortcut: string }) {
  return (
    <span className={css.keys} aria-hidden="true">
      {shortcut.split("+").map((key) => (
        <kbd key={key}>{names[key] ?? key}</kbd>
      ))}
    </span>
  );
}
