import { useState } from "react";
import { Popover } from "../../parts/Popover";
import { ProjectIcon, projectIcons } from "../../parts/ProjectIcon";
import { currentLanguage, t } from "../../texts";
import css from "./projects.module.css";

interface Props {
  name: string;
  icon: string | undefined;
  onChange: (icon: string) => void;
}

/** The project's sign; until one is chosen it follows the name. */
export function Icon({ name, icon, onChange }: Props) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  return (
    <>
      <button
        type="button"
        className={css.icon}
        aria-haspopup="dialog"
        aria-expanded={anchor !== null}
        aria-label={t("Choose an icon", "Vybrat ikonu")}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        <ProjectIcon icon={icon} name={name} size={56} />
      </button>
      {anchor && (
        <Popover anchor={anchor} onClose={() => setAnchor(null)}>
          <div className={css.icons} role="dialog" aria-label={t("Choose an icon", "Vybrat ikonu")}>
            {projectIcons.map(({ id, czech, english }) => (
              <button
                key={id}
                type="button"
                aria-pressed={id === icon}
                aria-label={currentLanguage() === "cs" ? czech : english}
                onClick={() => {
                  onChange(id);
                  setAnchor(null);
                }}
              >
                <ProjectIcon icon={id} name="" size={36} />
              </button>
            ))}
          </div>
        </Popover>
      )}
    </>
  );
}
