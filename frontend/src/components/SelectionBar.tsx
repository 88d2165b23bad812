import { X } from "lucide-react";
import { type ReactNode, useEffect, useLayoutEffect, useRef } from "react";
import { t } from "../texts";
import { Button, IconButton } from "./Button";
import css from "./SelectionBar.module.css";
import { moveFocusTo } from "./focus";

interface Props {
  /** Text with the number of selected items. */
  count: string;
  /** Button that selects all other items. */
  all?: { label: string; onPress: () => unknown };
  /** Takes its own space below the list instead of covering its end. */
  below?: boolean;
  /** Buttons for actions on the selected items. */
  children: ReactNode;
  onClear: () => void;
}

/** Toolbar below a list, shown while items are selected. */
export function SelectionBar({ count, all, below, children, onClear }: Props) {
  const bar = useRef<HTMLDivElement>(null);
  const clear = useRef(onClear);
  clear.current = onClear;
  useEffect(() => {
    const escape = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented || document.querySelector("dialog[open]")) return;
      // Escape pressed outside the list is meant for something else.
      const at = event.target as Node;
      if (at === document.body || bar.current!.parentElement!.contains(at)) clear.current();
    };
    document.addEventListener("keydown", escape);
    return () => document.removeEventListener("keydown", escape);
  }, []);
  useLayoutEffect(() => {
    const element = bar.current!;
    const container = element.parentElement!;
    // Returns the focus to the list, or to the search if the list is empty.
    return () => {
      if (!element.contains(document.activeElement)) return;
      const next =
        container.querySelector<HTMLElement>('[role="list"] [tabindex="0"]') ?? container.querySelector("input");
      moveFocusTo(next, element, { preventScroll: true });
    };
  }, []);
  return (
    <div
      ref={bar}
      role="toolbar"
      aria-label={t("What to do with the selected ones", "Co s označenými")}
      className={css.bar}
      data-below={below || undefined}
    >
      <span role="status">{count}</span>
      {all && (
        <Button size="small" tone="quiet" onPress={all.onPress}>
          {all.label}
        </Button>
      )}
      <div>{children}</div>
      <IconButton icon={X} label={t("Deselect all", "Zrušit označení")} shortcut="Escape" onPress={onClear} />
    </div>
  );
}
