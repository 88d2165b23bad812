import { autoUpdate, flip, offset, type Placement, shift, size, useFloating } from "@floating-ui/react-dom";
import { type ReactNode, useLayoutEffect, useRef } from "react";
import css from "./Popover.module.css";

interface Props {
  anchor: HTMLElement | null;
  onClose: () => void;
  placement?: Placement;
  /** Makes it at least as wide as `anchor`. */
  fitWidth?: boolean;
  /** Label of a small form, whose fields are arranged below each other. */
  formLabel?: string;
  children: ReactNode;
}

/** Box beside the element that opened it. Closes on Escape or a click outside, and returns the focus. */
export function Popover({ anchor, onClose, placement = "bottom-start", fitWidth, formLabel, children }: Props) {
  const surface = useRef<HTMLDivElement>(null);
  const close = useRef(onClose);
  close.current = onClose;
  const { refs, floatingStyles } = useFloating({
    elements: { reference: anchor },
    placement,
    strategy: "fixed",
    transform: false,
    whileElementsMounted: autoUpdate,
    middleware: [
      offset(6),
      flip({ padding: 8 }),
      shift({ padding: 8 }),
      size({
        padding: 8,
        apply({ availableHeight, rects, elements }) {
          elements.floating.style.maxHeight = `${Math.max(120, availableHeight)}px`;
          if (fitWidth) elements.floating.style.minWidth = `${rects.reference.width}px`;
        },
      }),
    ],
  });

  useLayoutEffect(() => {
    const element = surface.current;
    if (!element || !anchor) return;
    element.showPopover();
    if (!element.contains(document.activeElement))
      (
        element.querySelector<HTMLElement>("[data-first]") ??
        element.querySelector<HTMLElement>("input, button, [tabindex='0']") ??
        element
      ).focus();
    const press = (event: PointerEvent) => {
      const target = event.target as Node;
      if (!element.contains(target) && !anchor.contains(target)) close.current();
    };
    const escape = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      close.current();
    };
    document.addEventListener("pointerdown", press, true);
    element.addEventListener("keydown", escape);
    return () => {
      document.removeEventListener("pointerdown", press, true);
      element.removeEventListener("keydown", escape);
      if (element.contains(document.activeElement) || document.activeElement === document.body) anchor.focus();
    };
  }, [anchor]);

  return (
    <div
      ref={(element) => {
        surface.current = element;
        refs.setFloating(element);
      }}
      popover="manual"
      tabIndex={-1}
      className={css.popover}
      style={floatingStyles}
    >
      {formLabel ? (
        <div role="dialog" aria-label={formLabel} className={css.form}>
          {children}
        </div>
      ) : (
        children
      )}
    </div>
  );
}
