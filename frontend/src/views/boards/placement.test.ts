import { expect, test } from "vitest";
import { arrange, gap, dropIndexAt, findNeighbor, toPosition } from "./placement";

const lefts = (spots: { left: number }[]) => spots.map(({ left }) => Math.round(left));

test("cards are arranged from the top left, those without a position below the others", () => {
  const width = 3 * 250 + 2 * gap;
  const columns = arrange(
    [300, 100, 200, 100, 50].map((height) => ({ height })),
    width,
  );
  expect(lefts(columns)).toEqual([0, 264, 528, 264, 528]);
  expect(columns[3]!.top).toBe(100 + gap);

  const position = { x: 50, y: 10, w: 20, rot: 0 };
  const [placed, other] = arrange([{ height: 80, position }, { height: 80 }], 1000);
  expect(placed).toEqual({ left: 500, top: 1000, width: 200, height: 80 });
  expect(other).toMatchObject({ left: 0, top: 1080 + gap });
  expect(toPosition(placed!, 1000)).toEqual({ ...position, boardWidth: 1000 });
});

test("a card covers no other cards than on the board on which the user placed it", () => {
  const position = (y: number, boardWidth?: number, x = 0) => ({ x, y, w: 20, rot: 0, boardWidth });
  const note = (boardWidth?: number) => ({
    height: 150,
    heightOn: (board: number) => (board > 2000 ? 60 : board > 1000 ? 100 : 150),
    position: position(0, boardWidth),
  });
  const topsBelow = (above: ReturnType<typeof note>, ...places: ReturnType<typeof position>[]) =>
    arrange([above, ...places.map((position) => ({ height: 50, position }))], 1000)
      .slice(1)
      .map(({ top, pushed = 0 }) => [Math.round(top), Math.round(pushed)]);
  const own = [110, 0];
  expect(topsBelow(note(), position(1.1), position(0.5), position(1.1, undefined, 40))).toEqual([
    [160, 50],
    [50, 0],
    own,
  ]);
  expect(topsBelow(note(2200), position(0.7, 2200))).toEqual([[160, 90]]);
  expect(topsBelow(note(2200), position(0.7, 1000))).toEqual([[70, 0]]); // placed later, on a board of this width
});

test("a card stays within its board, and has no position below its end", () => {
  const spot = { left: 950, top: -20, width: 200, height: 80 };
  expect(toPosition(spot, 1000)).toEqual({ x: 80, y: 0, w: 20, rot: 0, boardWidth: 1000 });
  expect(toPosition({ ...spot, top: 10_001 }, 1000)).toBeUndefined();
});

test("arrow keys select the nearest card in their direction", () => {
  const spots = arrange(
    [300, 100, 200, 100, 50].map((height) => ({ height })),
    3 * 250 + 2 * gap,
  );
  const ways = ["ArrowRight", "ArrowDown", "ArrowLeft", "ArrowUp"].map((key) => findNeighbor(spots, 1, key));
  expect(ways).toEqual([2, 3, 0, -1]);
});

test("a card that is dropped on another one takes its position, below all cards the last one", () => {
  const spots = arrange(
    [300, 100, 200].map((height) => ({ height })),
    3 * 250 + 2 * gap,
  );
  const points = [
    [10, 10],
    [257 + 1, 50],
    [600, 150],
    [300, 500],
  ] as const;
  expect(points.map(([x, y]) => dropIndexAt(spots, x, y))).toEqual([0, 1, 2, 3]);
});
