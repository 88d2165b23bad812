import { X } from "lucide-react";
import { type ReactNode, useLayoutEffect, useId, useRef } from "react";
import { createPortal } from "react-dom";
import { t } from "../texts";
import { IconButton } from "./Button";
import css from "./Dialog.module.css";
import { recordDialogClosed } from "./focus";

interface Props {
  title: string;
  lead?: string;
  wide?: boolean;
  /** Also shown while the window is locked. */
  aboveLock?: boolean;
  /** Buttons at the bottom, the main one last. */
  footer?: ReactNode;
  onClose: () => void;
  /** Makes the dialog a form: Enter in a field works like the main button, which needs type "submit". */
  onSubmit?: () => unknown;
  children?: ReactNode;
}

/**
 * Keeps Tab within the dialog. Otherwise the focus would leave the page for the surrounding window, where nothing takes
 * it.
 */
function trapFocus(event: KeyboardEvent) {
  if (event.key !== "Tab" || event.defaultPrevented) return;
  const dialog = event.currentTarget as HTMLElement;
  const stops = [...dialog.querySelectorAll<HTMLElement>("a[href], button, input, textarea, summary, [tabindex='0']")]
    .filter((stop) => stop.tabIndex >= 0 && !stop.matches(":disabled") && stop.getClientRects().length > 0)
    .filter((stop) => !stop.matches("[type=radio]:not(:checked)"));
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (document.activeElement !== from) return;
  event.preventDefault();
  to?.focus();
}

/**
 * Opens a modal dialog. Returns a function that closes it and restores the focus, even if the dialogs around it close
 * at the same time. Dialogs marked `data-above`, such as the lock, stay above those opened later.
 */
export function showModal(dialog: HTMLDialogElement): () => void {
  const opener = document.activeElement as HTMLElement | null;
  const aboveLock = document.querySelectorAll<HTMLDialogElement>("dialog[data-above][open]");
  dialog.showModal();
  if (dialog.dataset.above === undefined)
    for (const one of aboveLock) {
      one.close();
      one.showModal();
    }
  dialog.addEventListener("keydown", trapFocus);
  return () => {
    dialog.close();
    void document.body.offsetHeight; // forces a layout; before it, WebKitGTK focuses nothing behind the dialog
    recordDialogClosed();
    queueMicrotask(() => document.activeElement === document.body && opener?.focus());
  };
}

/** Whether an open dialog contains text that the user has entered. */
export const hasWrittenText = () => document.querySelector("dialog [data-written]") !== null;

/** Selectors for the initial focus, in this order. */
const firstStops = [
  "[data-first]",
  "input, textarea",
  "footer [type=submit], footer button:last-child",
  "form > div button",
  "h2",
];

export function Dialog({ title, lead, wide, aboveLock, footer, onClose, onSubmit, children }: Props) {
  const dialog = useRef<HTMLDialogElement>(null);
  const id = useId();
  useLayoutEffect(() => {
    const element = dialog.current!;
    const close = showModal(element);
    firstStops
      .map((stop) => element.querySelector<HTMLElement>(stop))
      .find(Boolean)
      ?.focus();
    return close;
  }, []);
  // Rendered into the body, because HTML doesn't allow nested forms, and a dialog can open another one.
  return createPortal(
    <dialog
      ref={dialog}
      className={css.dialog}
      data-wide={wide || undefined}
      data-above={aboveLock || undefined}
      aria-labelledby={id}
      onInput={({ target }) => {
        if (target instanceof Element && target.matches("textarea, [type=text]"))
          target.toggleAttribute("data-written", true);
      }}
      onCancel={(event) => {
        // An inner file picker that is canceled fires this event, too.
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        onClose();
      }}
    >
      <form
        className={css.form}
        onSubmit={(event) => {
          event.preventDefault();
          // React bubbles events to the parent component, which may be a dialog as well.
          event.stopPropagation();
          onSubmit?.();
        }}
      >
        <header>
          <div>
            <h2 id={id} tabIndex={-1}>
              {title}
            </h2>
            {lead && <p>{lead}</p>}
          </div>
          <IconButton icon={X} label={t("Close", "Zavřít")} onPress={onClose} />
        </header>
        {children && <div className={css.body}>{children}</div>}
        {footer && (
          // A click beside the buttons, or on one that is not ready yet, keeps the focus.
          <footer onMouseDown={(event) => event.target === event.currentTarget && event.preventDefault()}>
            {footer}
          </footer>
        )}
      </form>
    </dialog>,
    document.body,
  );
}
