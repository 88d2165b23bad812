import { X } from "lucide-react";
import { type ReactNode, useLayoutEffect, useId, useRef } from "react";
import { createPortal } from "react-dom";
import { t } from "../texts";
import { IconButton } from "./Button";
import css from "./Dialog.module.css";
import { noteClosed } from "./focus";

interface Props {
  title: string;
  lead?: string;
  wide?: boolean;
  /** Asked also while the window is locked. */
  above?: boolean;
  /** Buttons at the foot, the main one last. */
  footer?: ReactNode;
  onClose: () => void;
  /** Makes the dialog a form: Enter in a field does the same as its main button (type "submit"). */
  onSubmit?: () => unknown;
  children?: ReactNode;
}

/** Behind its last button the focus would leave a dialog for the window around the page, where nothing takes it. */
function goRound(event: KeyboardEvent) {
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
 * Returns what closes it and hands the focus back, also when the dialogs around it close at the same moment. One that is
 * marked `data-above`, as the lock is, stays above those that open later.
 */
export function showModal(dialog: HTMLDialogElement): () => void {
  const opener = document.activeElement as HTMLElement | null;
  const above = document.querySelectorAll<HTMLDialogElement>("dialog[data-above][open]");
  dialog.showModal();
  if (dialog.dataset.above === undefined)
    for (const one of above) {
      one.close();
      one.showModal();
    }
  dialog.addEventListener("keydown", goRound);
  return () => {
    dialog.close();
    void document.body.offsetHeight; // WebKitGTK gives nothing behind it the focus before the page is laid out anew
    noteClosed();
    queueMicrotask(() => document.activeElement === document.body && opener?.focus());
  };
}

/** Whether a dialog holds a text that the person has written into it. */
export const hasWrittenText = () => document.querySelector("dialog [data-written]") !== null;

/** Where the keyboard begins: what is marked, else the first field, the main button or the first one. */
const firstStops = [
  "[data-first]",
  "input, textarea",
  "footer [type=submit], footer button:last-child",
  "form > div button",
  "h2",
];

export function Dialog({ title, lead, wide, above, footer, onClose, onSubmit, children }: Props) {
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
  // A form inside another one is never sent, and a dialog may open a further one: each stands by itself on the page.
  return createPortal(
    <dialog
      ref={dialog}
      className={css.dialog}
      data-wide={wide || undefined}
      data-above={above || undefined}
      aria-labelledby={id}
      onInput={({ target }) => {
        if (target instanceof Element && target.matches("textarea, [type=text]"))
          target.toggleAttribute("data-written", true);
      }}
      onCancel={(event) => {
        // A picker of files inside, left without a choice, tells of it too.
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        onClose();
      }}
    >
      <form
        className={css.form}
        onSubmit={(event) => {
          event.preventDefault();
          // React hands events on to the component around, which may be a dialog as well.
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
          // A press beside the buttons, or on one that takes none yet, leaves the keyboard where it is.
          <footer onMouseDown={(event) => event.target === event.currentTarget && event.preventDefault()}>
            {footer}
          </footer>
        )}
      </form>
    </dialog>,
    document.body,
  );
}
