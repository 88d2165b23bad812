import type { ReactNode } from "react";
import css from "./Row.module.css";

interface Props {
  title: ReactNode;
  detail?: ReactNode;
  leading?: ReactNode;
  /** Short facts at the end: a time, a badge. */
  trailing?: ReactNode;
  /** Buttons that show when the row has the pointer or the keyboard. */
  actions?: ReactNode;
  chosen?: boolean;
  onPress?: () => void;
}

/** A line of a list. */
export function Row({ title, detail, leading, trailing, actions, chosen, onPress }: Props) {
  const words = (
    <>
      {leading}
      <span className={css.words}>
        <span className={css.title}>{title}</span>
        {detail && <span className={css.detail}>{detail}</span>}
      </span>
      {trailing && <span className={css.trailing}>{trailing}</span>}
    </>
  );
  return (
    <div className={css.row} data-chosen={chosen || undefined} data-actions={actions ? true : undefined}>
      {onPress ? (
        <button type="button" className={css.main} aria-current={chosen || undefined} onClick={onPress}>
          {words}
        </button>
      ) : (
        <div className={css.main}>{words}</div>
      )}
      {actions && <span className={css.actions}>{actions}</span>}
    </div>
  );
}
