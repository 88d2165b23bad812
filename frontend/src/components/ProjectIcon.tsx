import { memo } from "react";
import { isPictureUrl } from "./Avatar";
import css from "./Avatar.module.css";
import icons from "./projectIcons.json";
import { ProjectLetters } from "./ProjectLetters";
import { findProjectIcon, projectLetters } from "./findProjectIcon";

export const projectIcons = icons.map(({ id, label, labelEn }) => ({ id, czech: label, english: labelEn }));

export const ProjectIcon = memo(function ProjectIcon({
  icon,
  name,
  size = 36,
}: {
  icon?: string;
  name: string;
  size?: number;
}) {
  const id = findProjectIcon({ icon, name });
  const letters = id ? undefined : projectLetters(name);
  return (
    <span className={css.avatar} style={{ width: size, height: size, background: "none" }} aria-hidden="true">
      {icon && isPictureUrl(icon) ? (
        <img src={icon} alt="" />
      ) : letters ? (
        <ProjectLetters {...letters} />
      ) : (
        <img src={`/project-icons/${id ?? "chat"}.svg`} alt="" />
      )}
    </span>
  );
});
