import { memo, useEffect, useRef } from "react";
import css from "./Avatar.module.css";
import { shapesOf } from "./faces";
import { animateFace } from "./faces/animation";

interface Props {
  /** The agent's `avatar`: the name of a built-in face, or a picture that the user has added. */
  face: string | undefined;
  size?: number;
  /** Animates the avatar while the agent works. */
  working?: boolean;
}

/** Whether the text is a picture: a data URL, or a URL by which the back end replaces large ones. */
export const isPictureUrl = (text: string) => text.startsWith("data:image/") || text.startsWith("/bridge/picture/");

function Face({ face }: { face: string | undefined }) {
  const drawing = useRef<SVGSVGElement>(null);
  useEffect(() => animateFace(drawing.current!), []);
  return <svg ref={drawing} viewBox="0 0 256 256" dangerouslySetInnerHTML={{ __html: shapesOf(face) }} />;
}

export const Avatar = memo(function Avatar({ face, size = 36, working }: Props) {
  const own = face && isPictureUrl(face) ? face : undefined;
  return (
    <span
      className={css.avatar}
      data-working={working || undefined}
      style={{ width: size, height: size }}
      aria-hidden="true"
    >
      {own ? <img src={own} alt="" /> : <Face face={face} />}
    </span>
  );
});
