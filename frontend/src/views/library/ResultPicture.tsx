import type { CSSProperties, ReactNode } from "react";
import { cellsOf } from "./collage";
import { type Draft, type Kind, isOtherScript, titleLines } from "./draft";
import { type LibraryCopy, type Shape, largePictureUrl, shapes, smallPictureUrl } from "./media";
import css from "./editor.module.css";

/** Returns the style with which the browser crops a picture exactly as in the result. */
export const cropStyle = ({ focusX, focusY }: Draft): CSSProperties => ({
  objectPosition: `${focusX * 100}% ${focusY * 100}%`,
});

const percent = (part: number, whole: number) => `${(part / whole) * 100}%`;

/** The title as it will appear in the picture. */
export function Title({ text, shape }: { text: string; shape: Shape }) {
  if (!text.trim()) return null;
  const { lines, size } = titleLines(text, shape);
  const { width } = shapes[shape];
  const scaled = (pixels: number) => `${(pixels / width) * 100}cqw`;
  return (
    <p
      className={css.title}
      dir="auto"
      data-centred={isOtherScript(text) || undefined}
      style={{ fontSize: scaled(size), padding: scaled(16), marginTop: scaled(-16) }}
    >
      {lines.join("\n")}
    </p>
  );
}

/**
 * Returns the parts that are not visible in the apps: stories and reels have bars and buttons there, and a profile
 * shows pictures in 3:4.
 */
function findHiddenAreas(shape: Shape): CSSProperties[] {
  if (shape === "portrait") return [{ inset: "0 0 86% 0" }, { inset: "80% 0 0 0" }, { inset: "45% 0 20% 86%" }];
  const { width, height } = shapes[shape];
  const side = percent((width - (height * 3) / 4) / 2, width);
  return [
    { insetBlock: 0, left: 0, width: side },
    { insetBlock: 0, right: 0, width: side },
  ];
}

/** Marks in red what nobody will see. */
export const HiddenAreas = ({ shape }: { shape: Shape }) =>
  findHiddenAreas(shape).map((place, index) => <span key={index} className={css.hidden} style={place} />);

interface Props {
  kind: Kind;
  draft: Draft;
  shape: Shape;
  pieces: readonly LibraryCopy[];
  /** The current piece. */
  piece: LibraryCopy;
  /** Loads a quality for a large view. */
  large?: boolean;
  onLoad?: (picture: HTMLImageElement) => void;
}

/** The picture in one of the shapes, cropped as in the result. */
export function ResultPicture({ kind, draft, shape, pieces, piece, large, onLoad }: Props) {
  const address = (copy: LibraryCopy) => (large && copy.type === "image" ? largePictureUrl : smallPictureUrl)(copy.id);
  // Until the large picture is loaded, the thumbnail is shown behind it, cropped in the same way.
  const thumbnailBehind = (copy: LibraryCopy): CSSProperties => ({
    backgroundImage: `url("${smallPictureUrl(copy.id)}")`,
    backgroundPosition: cropStyle(draft).objectPosition,
  });
  const picture = (copy: LibraryCopy, style: CSSProperties, whole = false): ReactNode => (
    <img
      key={copy.id}
      src={address(copy)}
      alt=""
      draggable={false}
      data-whole={whole || undefined}
      style={large && !whole ? { ...thumbnailBehind(copy), ...style } : style}
      onLoad={({ currentTarget }) => onLoad?.(currentTarget)}
    />
  );
  if (kind !== "collage") {
    const whole = draft.whole && piece.type === "video";
    return (
      <>
        {whole && <img className={css.blurred} src={smallPictureUrl(piece.id)} alt="" draggable={false} />}
        {picture(piece, cropStyle(draft), whole)}
      </>
    );
  }
  const { width, height } = shapes[shape];
  return cellsOf(draft.layout, width, height, pieces.length).map((cell, index) => {
    const copy = pieces[index];
    if (!copy) return null;
    return picture(copy, {
      ...cropStyle(draft),
      left: percent(cell.x, width),
      top: percent(cell.y, height),
      width: percent(cell.width, width),
      height: percent(cell.height, height),
    });
  });
}
