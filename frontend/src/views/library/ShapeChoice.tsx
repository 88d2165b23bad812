import { t } from "../../texts";
import { type Draft, type Kind, maxShapes } from "./draft";
import { type LibraryCopy, type Shape, shapes } from "./media";
import { ResultPicture } from "./ResultPicture";
import css from "./editor.module.css";

const shapeNames: Record<Shape, () => string> = {
  portrait: () => t("Upright", "Na výšku"),
  feed: () => t("Feed", "Příspěvek"),
  square: () => t("Square", "Čtverec"),
  landscape: () => t("Wide", "Na šířku"),
};

/** Returns the size of a shape that fits into 54 × 58 pixels. */
function fitIntoPreview(shape: Shape) {
  const { width, height } = shapes[shape];
  const scale = Math.min(54 / width, 58 / height);
  return { width: width * scale, height: height * scale };
}

interface Props {
  kind: Kind;
  draft: Draft;
  pieces: readonly LibraryCopy[];
  piece: LibraryCopy;
  change: (more: Partial<Draft>) => void;
}

/** Selects up to three shapes, each with a preview of the picture. The one with a border is shown in large. */
export function ShapeChoice({ kind, draft, pieces, piece, change }: Props) {
  const { shapes: chosen, previewShape } = draft;
  const press = (shape: Shape) => {
    if (!chosen.includes(shape)) {
      // At the maximum, the new shape replaces the one that was shown in large.
      const kept = chosen.length < maxShapes ? chosen : chosen.filter((other) => other !== previewShape);
      return change({ shapes: [...kept, shape], previewShape: shape });
    }
    if (shape !== previewShape) return change({ previewShape: shape });
    if (chosen.length === 1) return;
    const rest = chosen.filter((other) => other !== shape);
    change({ shapes: rest, previewShape: rest[0]! });
  };
  return (
    <fieldset className={css.shapes}>
      <legend>{t("Shape", "Tvar")}</legend>
      {(Object.keys(shapes) as Shape[]).map((shape) => (
        <button
          key={shape}
          type="button"
          aria-pressed={chosen.includes(shape)}
          aria-current={shape === previewShape || undefined}
          onClick={() => press(shape)}
        >
          <span className={css.shape}>
            <span style={fitIntoPreview(shape)} data-kind={kind}>
              <ResultPicture kind={kind} draft={draft} shape={shape} pieces={pieces} piece={piece} />
            </span>
          </span>
          {shapeNames[shape]()}
        </button>
      ))}
    </fieldset>
  );
}
