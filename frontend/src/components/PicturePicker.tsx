import { type ReactNode, useState } from "react";
import css from "./PicturePicker.module.css";
import { Popover } from "./Popover";
import { moveFocusByKey } from "./rovingFocus";

interface Props {
  label: string;
  /** The current choice, shown in the button. */
  children: ReactNode;
  value: string | undefined;
  options: { value: string; label: string; picture: ReactNode }[];
  onChange: (value: string) => void;
}

/** Button with a picture that opens a grid of all pictures. */
export function PicturePicker({ label, children, value, options, onChange }: Props) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const first = options.some((option) => option.value === value) ? value : options[0]?.value;
  return (
    <>
      <button
        type="button"
        className={css.chosen}
        aria-haspopup="dialog"
        aria-expanded={anchor !== null}
        aria-label={label}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        {children}
      </button>
      {anchor && (
        <Popover anchor={anchor} onClose={() => setAnchor(null)}>
          <div
            className={css.pictures}
            role="dialog"
            aria-label={label}
            onKeyDown={(event) => moveFocusByKey(event, "button", "grid")}
          >
            {options.map((option) => (
              <button
                key={option.value}
                type="button"
                data-first={option.value === first || undefined}
                tabIndex={option.value === first ? 0 : -1}
                aria-pressed={option.value === value}
                aria-label={option.label}
                onClick={() => {
                  onChange(option.value);
                  setAnchor(null);
                }}
              >
                {option.picture}
              </button>
            ))}
          </div>
        </Popover>
      )}
    </>
  );
}
