import { Check } from "lucide-react";
import type { MouseEvent, ReactNode } from "react";
import css from "./Row.module.css";

interface Props {
  title: ReactNode;
  detail?: ReactNode;
  leading?: ReactNode;
  /** Short details at the end, such as a time or a badge. */
  trailing?: ReactNode;
  /** Buttons that appear on hover or focus. */
  actions?: ReactNode;
  chosen?: boolean;
  /** Set while rows can be selected: a click selects the row, and a check mark replaces the picture. */
  checked?: boolean;
  onPress?: (event: MouseEvent<HTMLElement>) => void;
}

/** Placeholder for a row that is still loading. */
export const RowPlaceholder = () => <div className={css.placeholder} />;

/** State in front of the details. In a narrow list, a badge would leave little space for the title. */
export const RowState = ({ label, tone }: { label: string; tone: string }) => (
  <b className={css.state} data-tone={tone}>
    {label} ·{" "}
  </b>
);

/** Space for screen readers, which would otherwise join texts that are only visually separate. */
export const SpokenSpace = () => <span className="only-spoken">&nbsp;</span>;

export function Row({ title, detail, leading, trailing, actions, chosen, checked, onPress }: Props) {
  const words = (
    <>
      {checked === undefined ? leading : <span className={css.check}>{checked && <Check aria-hidden />}</span>}
      <span className={css.words}>
        <span className={css.title}>{title}</span>
        {detail && <SpokenSpace />}
        {detail && <span className={css.detail}>{detail}</span>}
      </span>
      {trailing && <SpokenSpace />}
      {trailing && <span className={css.trailing}>{trailing}</span>}
    </>
  );
  // A right click opens the row's menu.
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
