import { memo } from "react";
import { isPicture } from "./Avatar";
import css from "./Avatar.module.css";
import icons from "./projectIcons.json";

const patterns = icons.flatMap(({ id, match }) => (match ? [{ id, match: new RegExp(match, "i") }] : []));

/** The icon that was chosen, else one that fits the name, else the chat's. */
function source({ icon, name }: { icon?: string; name: string }): string {
  if (icon && isPicture(icon)) return icon;
  const id = icons.some((known) => known.id === icon) ? icon : patterns.find(({ match }) => match.test(name))?.id;
  return `/project-icons/${id ?? "chat"}.svg`;
}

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
  return (
    <span className={css.avatar} style={{ width: size, height: size, background: "none" }} aria-hidden="true">
      <img src={source({ icon, name })} alt="" />
    </span>
  );
});
