import { autoUpdate, computePosition, flip, offset, shift } from "@floating-ui/react-dom";
import { useEffect, useRef, useState } from "react";
import { Keys } from "./Keys";
import css from "./Tooltip.module.css";

const delay = 450;

/** Shows truncated text completely on hover. */
function showTruncatedText({ target }: Event) {
  if (!(target instanceof HTMLElement) || target.closest("[data-tip], textarea, input")) return;
  const { textOverflow, webkitLineClamp } = getComputedStyle(target);
  const isCut =
    (textOverflow === "ellipsis" && target.scrollWidth > target.clientWidth) ||
    (webkitLineClamp !== "none" && target.scrollHeight > target.clientHeight + 1);
  if (!isCut || target.closest("[title]")) return;
  target.title = target.textContent;
  target.addEventListener("pointerout", () => target.removeAttribute("title"), { once: true });
}

/** The tooltip of the whole page. Shows the `data-tip` of the element that is hovered or focused. */
export function Tooltips() {
  const [target, setTarget] = useState<HTMLElement>();
  const tip = useRef<HTMLDivElement>(null);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const chooseTarget = (event: Event) => {
      const element = (event.target as Element | null)?.closest?.<HTMLElement>("[data-tip]") ?? undefined;
      clearTimeout(timer);
      setTarget((current) => (current === element ? current : undefined));
      const byKeyboard = event.type === "focusin";
      if (element && (!byKeyboard || element.matches(":focus-visible")))
        timer = setTimeout(
          // The opened content may be where the tooltip would be.
          () => element.ariaExpanded !== "true" && setTarget(element),
          byKeyboard ? 0 : delay,
        );
    };
    const leave = () => {
      clearTimeout(timer);
      setTarget(undefined);
    };
    const escape = (event: KeyboardEvent) => event.key === "Escape" && leave();
    document.addEventListener("pointerover", chooseTarget);
    document.addEventListener("pointerover", showTruncatedText);
    document.addEventListener("focusin", chooseTarget);
    document.addEventListener("pointerdown", leave);
    document.addEventListener("keydown", escape);
    return () => {
      leave();
      document.removeEventListener("pointerover", chooseTarget);
      document.removeEventListener("pointerover", showTruncatedText);
      document.removeEventListener("focusin", chooseTarget);
      document.removeEventListener("pointerdown", leave);
      document.removeEventListener("keydown", escape);
    };
  }, []);

  useEffect(() => {
    const element = tip.current;
    if (!target || !element) return;
    element.showPopover();
    return autoUpdate(target, element, async () => {
      if (!target.isConnected) return setTarget(undefined);
      const middleware = [offset(7), flip(), shift({ padding: 8 })];
      const placement = (target.dataset.tipSide as "right" | undefined) ?? "bottom";
      const { x, y } = await computePosition(target, element, { strategy: "fixed", placement, middleware });
      Object.assign(element.style, { left: `${x}px`, top: `${y}px` });
    });
  }, [target]);

  if (!target) return null;
  return (
    <div ref={tip} popover="manual" className={css.tip} aria-hidden="true">
      {target.dataset.tip}
      {target.dataset.tipKeys && <Keys shortcut={target.dataset.tipKeys} />}
    </div>
  );
}
