import { useState } from "react";
import { Popover } from "../../parts/Popover";
import { notify, report } from "../../parts/Toast";
import { rove } from "../../parts/roving";
import { t } from "../../texts";
import css from "./boards.module.css";

const copy = (colour: string) =>
  navigator.clipboard.writeText(colour).then(() => notify(t("{0} copied", "{0} zkopírováno", colour)), report);

/** Colors side by side. Pressing them opens a menu in which each can be copied. */
export function Colours({ colours }: { colours: readonly string[] }) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  if (colours.length === 0) return null;
  const close = () => setAnchor(null);
  return (
    <>
      <button
        type="button"
        className={css.colours}
        aria-label={t("Colours to copy", "Barvy ke zkopírování")}
        data-tip={t("Colours to copy", "Barvy ke zkopírování")}
        aria-haspopup="menu"
        aria-expanded={anchor !== null}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        {colours.map((colour) => (
          <i key={colour} style={{ background: colour }} />
        ))}
      </button>
      {anchor && (
        <Popover anchor={anchor} onClose={close}>
          <div role="menu" className={css.palette} onKeyDown={(event) => rove(event, "[role=menuitem]")}>
            {colours.map((colour) => (
              <button key={colour} type="button" role="menuitem" onClick={() => (close(), copy(colour))}>
                <i style={{ background: colour }} />
                <code>{colour}</code>
              </button>
            ))}
          </div>
        </Popover>
      )}
    </>
  );
}
