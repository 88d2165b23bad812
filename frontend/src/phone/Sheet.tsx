import { type ReactNode, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { showModal } from "../components/Dialog";
import css from "./phone.module.css";

/** Dialog at the bottom of the screen, near the thumb. A tap beside it or the phone's back button closes it. */
export function Sheet({ title, onClose, children }: { title: string; onClose: () => void; children: ReactNode }) {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => showModal(dialog.current!), []);
  return createPortal(
    <dialog
      ref={dialog}
      className={css.sheet}
      aria-label={title}
      onCancel={(event) => {
        event.preventDefault();
        onClose();
      }}
      onClick={(event) => event.target === event.currentTarget && onClose()}
    >
      <div>
        <h2 tabIndex={-1}>{title}</h2>
        {children}
      </div>
    </dialog>,
    document.body,
  );
}
