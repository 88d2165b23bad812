import type { Layout } from "./draft";

interface Cell {
  x: number;
  y: number;
  width: number;
  height: number;
}

const gap = 12;

/** Divides a length into equal parts with gaps between them. The last part takes the remainder. */
function splitLength(length: number, parts: number): { at: number; size: number }[] {
  const size = Math.max(0, Math.floor((length - gap * (parts - 1)) / parts));
  return Array.from({ length: parts }, (_, index) => {
    const at = index * (size + gap);
    return { at, size: index === parts - 1 ? length - at : size };
  });
}

const columns = (width: number, count: number, y: number, height: number): Cell[] =>
  splitLength(width, count).map(({ at, size }) => ({ x: at, y, width: size, height }));
const rows = (height: number, count: number, x: number, width: number): Cell[] =>
  splitLength(height, count).map(({ at, size }) => ({ x, y: at, width, height: size }));

/** Uses the number of columns that makes the cells closest to squares. */
function grid(width: number, height: number, count: number): Cell[] {
  const score = (across: number) => Math.abs(Math.log(width / across / (height / Math.ceil(count / across))));
  const all = Array.from({ length: count }, (_, index) => index + 1);
  const across = all.reduce((best, next) => (score(next) < score(best) ? next : best));
  const down = Math.ceil(count / across);
  return splitLength(height, down).flatMap(({ at, size }, row) =>
    columns(width, row === down - 1 ? count - across * (down - 1) : across, at, size),
  );
}

function hero(width: number, height: number, count: number): Cell[] {
  const others = Math.max(1, count - 1);
  if (width <= height) {
    const large = Math.floor((3 * (height - gap)) / 5);
    return [{ x: 0, y: 0, width, height: large }, ...columns(width, others, large + gap, height - gap - large)];
  }
  const large = Math.floor((3 * (width - gap)) / 5);
  return [{ x: 0, y: 0, width: large, height }, ...rows(height, others, large + gap, width - gap - large)];
}

/** Returns the positions of the photos in a collage, in pixels. Must match the layout of the back end. */
export function cellsOf(layout: Layout, width: number, height: number, count: number): Cell[] {
  if (layout === "row") return columns(width, count, 0, height);
  if (layout === "column") return rows(height, count, 0, width);
  if (layout === "hero") return hero(width, height, count);
  if (layout === "before-after") return width <= height ? rows(height, 2, 0, width) : columns(width, 2, 0, height);
  return grid(width, height, count);
}
