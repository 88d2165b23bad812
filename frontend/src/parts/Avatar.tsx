import { memo } from "react";
import css from "./Avatar.module.css";

interface Props {
  /** Always gives the same portrait. */
  id: string;
  /** A picture of the person's own, as an address; other words name a portrait of the catalogue. */
  picture?: string;
  size?: number;
  /** The agent works now. */
  working?: boolean;
}

/** The back end gives large pictures of records as addresses of its own. */
export const isPicture = (text: string) => text.startsWith("data:image/") || text.startsWith("/bridge/picture/");

const hues = [178, 72, 262, 18, 140, 312, 226, 44, 100, 350];

const tops = [
  <path key="fringe" d="M11.5 15.5a8.5 8.5 0 0 1 12-7" />,
  <path key="parted" d="M11.5 15a7 7 0 0 1 7.5-6.5M28.5 15a7 7 0 0 0-6-6.5" />,
  <path key="bun" d="M12 13.5a9 9 0 0 1 16 0M20 4.8v.01" />,
  <path key="antenna" d="M20 8V5.5M20 2.5v.01M13 9.5h14" />,
  <path key="curls" d="M12 13v.01M14.5 9.5v.01M19 7.8v.01M23.5 8.5v.01M27 11.5v.01" />,
  <path key="cap" d="M12 12.5h19M14 9.5a7.5 7.5 0 0 1 12 0" />,
];

const eyes = [
  <path key="dots" d="M16.8 18v.01M23.2 18v.01" />,
  <path key="lines" d="M16.8 17v2M23.2 17v2" />,
  <path key="smile" d="M15.8 18.5a1.4 1.4 0 0 1 2.4 0M21.8 18.5a1.4 1.4 0 0 1 2.4 0" />,
];

function spread(text: string): number {
  let sum = 2166136261;
  for (let index = 0; index < text.length; index++) sum = Math.imul(sum ^ text.charCodeAt(index), 16777619);
  return (sum ^ (sum >>> 15)) >>> 0;
}

export const Avatar = memo(function Avatar({ id, picture, size = 36, working }: Props) {
  const own = picture && isPicture(picture) ? picture : undefined;
  const draw = spread(picture && !own ? picture : id);
  const hue = hues[draw % hues.length];
  return (
    <span
      className={css.avatar}
      data-working={working || undefined}
      style={{ width: size, height: size, "--hue": hue } as React.CSSProperties}
      aria-hidden="true"
    >
      {own ? (
        <img src={own} alt="" />
      ) : (
        <svg viewBox="0 0 40 40">
          <path className={css.body} d="M6 42a14 14 0 0 1 28 0Z" />
          <rect
            className={css.head}
            x="11.5"
            y="8.5"
            width="17"
            height={draw & 64 ? 18 : 17}
            rx={draw & 128 ? 8.5 : 6.5}
          />
          <g className={css.hair}>{tops[(draw >>> 8) % tops.length]}</g>
          <g className={css.eyes}>{eyes[(draw >>> 16) % eyes.length]}</g>
        </svg>
      )}
    </span>
  );
});
