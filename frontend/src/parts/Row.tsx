import { Check } from "lucide-react";
import type { MouseEvent, ReactNode } from "react";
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
  /** Given while rows are marked: a press marks, and a circle in the place of the picture shows which ones are. */
  checked?: boolean;
  onPress?: (event: MouseEvent<HTMLElement>) => void;
}

/** Where a line will be whose words are still on their way. */
export const RowPlace = () => <div className={css.place} />;

/** What became of it, before its details: in a narrow list a badge would leave little of the title. */
export const RowState = ({ label, tone }: { label: string; tone: string }) => (
  <b className={css.state} data-tone={tone}>
    {label} ·{" "}
  </b>
);

/** What stands apart for the eye would be read as one word. */
export const Pause = () => <span className="only-spoken">&nbsp;</span>;

/** A line of a list. */
export function Row({ title, detail, leading, trailing, actions, chosen, checked, onPress }: Props) {
  const words = (
    <>
      {checked === undefined ? leading : <span className={css.check}>{checked && <Check aria-hidden />}</span>}
      <span className={css.words}>
        <span className={css.title}>{title}</span>
        {detail && <Pause />}
        {detail && <span className={css.detail}>{detail}</span>}
      </span>
      {trailing && <Pause />}
      {trailing && <span className={css.trailing}>{trailing}</span>}
    </>
  );
  // The secondary button of the mouse opens the row's own menu.
  const openMenu = (event: MouseEvent<HTMLElement>) => {
    const opener = event.currentTarget.querySelector<HTMLElement>("[aria-haspopup=menu]");
    if (!opener || (event.target as Element).closest("[popover]")) return;
    event.preventDefault();
    opener.click();
  };
  return (
    <div
      className={css.row}
      data-chosen={(checked ?? chosen) || undefined}
      data-actions={actions ? true : undefined}
      onContextMenu={openMenu}
    >
      {onPress ? (
        <button
          type="button"
          role={checked === undefined ? undefined : "checkbox"}
          className={css.main}
          aria-checked={checked}
          aria-current={chosen || undefined}
          onClick={onPress}
        >
          {words}
        </button>
      ) : (
        <div className={css.main}>{words}</div>
      )}
      {actions && <span className={css.actions}>{actions}</span>}
    </div>
  );
}
