import { X } from "lucide-react";
import { type ReactNode, useEffect, useLayoutEffect, useRef } from "react";
import { t } from "../texts";
import { Button, IconButton } from "./Button";
import css from "./MarkedBar.module.css";
import { goOnAt } from "./focus";

interface Props {
  /** How many are marked. */
  count: string;
  /** The way to mark all the others, too. */
  all?: { label: string; onPress: () => unknown };
  /** Takes its own place below a list, in place of one above its end. */
  below?: boolean;
  /** What can be done with them. */
  children: ReactNode;
  onClear: () => void;
}

/** Stands under a list as long as some of it is marked. */
export function MarkedBar({ count, all, below, children, onClear }: Props) {
  const bar = useRef<HTMLDivElement>(null);
  const clear = useRef(onClear);
  clear.current = onClear;
  useEffect(() => {
    const escape = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented || document.querySelector("dialog[open]")) return;
      // Whoever writes beside the list means something else.
      const at = event.target as Node;
      if (at === document.body || bar.current!.parentElement!.contains(at)) clear.current();
    };
    document.addEventListener("keydown", escape);
    return () => document.removeEventListener("keydown", escape);
  }, []);
  useLayoutEffect(() => {
    const element = bar.current!;
    const place = element.parentElement!;
    // The keyboard goes on in the list, or in the search if nothing is left there.
    return () => {
      if (!element.contains(document.activeElement)) return;
      const next = place.querySelector<HTMLElement>('[role="list"] [tabindex="0"]') ?? place.querySelector("input");
      goOnAt(next, element, { preventScroll: true });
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
      <IconButton icon={X} label={t("Unmark all", "Zrušit označení")} shortcut="Escape" onPress={onClear} />
    </div>
  );
}
