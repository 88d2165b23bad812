import { useState } from "react";
import { Popover } from "../../components/Popover";
import { notify, report } from "../../components/Toast";
import { moveFocusByKey } from "../../components/rovingFocus";
import { t } from "../../texts";
import css from "./boards.module.css";

const copy = (color: string) =>
  navigator.clipboard.writeText(color).then(() => notify(t("{0} copied", "{0} zkopírováno", color)), report);

/** Colors side by side. Pressing them opens a menu in which each can be copied. */
export function Colors({ colors }: { colors: readonly string[] }) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  if (colors.length === 0) return null;
  const close = () => setAnchor(null);
  return (
    <>
      <button
        type="button"
        className={css.colors}
        aria-label={t("Colours to copy", "Barvy ke zkopírování")}
        data-tip={t("Colours to copy", "Barvy ke zkopírování")}
        aria-haspopup="menu"
        aria-expanded={anchor !== null}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        {colors.map((color) => (
          <i key={color} style={{ background: color }} />
        ))}
      </button>
      {anchor && (
        <Popover anchor={anchor} onClose={close}>
          <div role="menu" className={css.palette} onKeyDown={(event) => moveFocusByKey(event, "[role=menuitem]")}>
            {colors.map((color) => (
              <button key={color} type="button" role="menuitem" onClick={() => (close(), copy(color))}>
                <i style={{ background: color }} />
                <code>{color}</code>
              </button>
            ))}
          </div>
        </Popover>
      )}
    </>
  );
}
