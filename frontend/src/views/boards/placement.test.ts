import { expect, test } from "vitest";
import { arrange, gap, indexAt, nextTo, placeAt } from "./placement";

const lefts = (spots: { left: number }[]) => spots.map(({ left }) => Math.round(left));

test("cards read from the top left, and those without a place stand below the ones that have one", () => {
  const width = 3 * 250 + 2 * gap;
  const columns = arrange(
    [300, 100, 200, 100, 50].map((height) => ({ height })),
    width,
  );
  expect(lefts(columns)).toEqual([0, 264, 528, 264, 528]);
  expect(columns[3]!.top).toBe(100 + gap);

  const place = { x: 50, y: 10, w: 20, rot: 0 };
  const [placed, other] = arrange([{ height: 80, place }, { height: 80 }], 1000);
  expect(placed).toEqual({ left: 500, top: 1000, width: 200, height: 80 });
  expect(other).toMatchObject({ left: 0, top: 1080 + gap });
  expect(placeAt(placed!, 1000)).toEqual({ ...place, boardWidth: 1000 });
});

test("a card covers only what it covered on the board on which the person put it there", () => {
  const place = (y: number, boardWidth?: number, x = 0) => ({ x, y, w: 20, rot: 0, boardWidth });
  const note = (boardWidth?: number) => ({
    height: 150,
    heightOn: (board: number) => (board > 2000 ? 60 : board > 1000 ? 100 : 150),
    place: place(0, boardWidth),
  });
  const topsBelow = (above: ReturnType<typeof note>, ...places: ReturnType<typeof place>[]) =>
    arrange([above, ...places.map((place) => ({ height: 50, place }))], 1000)
      .slice(1)
      .map(({ top, pushed = 0 }) => [Math.round(top), Math.round(pushed)]);
  const own = [110, 0];
  expect(topsBelow(note(), place(1.1), place(0.5), place(1.1, undefined, 40))).toEqual([[160, 50], [50, 0], own]);
  expect(topsBelow(note(2200), place(0.7, 2200))).toEqual([[160, 90]]);
  expect(topsBelow(note(2200), place(0.7, 1000))).toEqual([[70, 0]]); // placed later, on a board of this width
});

test("a card keeps inside its board, and has no place below its end", () => {
  const spot = { left: 950, top: -20, width: 200, height: 80 };
  expect(placeAt(spot, 1000)).toEqual({ x: 80, y: 0, w: 20, rot: 0, boardWidth: 1000 });
  expect(placeAt({ ...spot, top: 10_001 }, 1000)).toBeUndefined();
});

test("arrow keys go to the card that lies there", () => {
  const spots = arrange(
    [300, 100, 200, 100, 50].map((height) => ({ height })),
    3 * 250 + 2 * gap,
  );
  const ways = ["ArrowRight", "ArrowDown", "ArrowLeft", "ArrowUp"].map((key) => nextTo(spots, 1, key));
  expect(ways).toEqual([2, 3, 0, -1]);
});

test("what is let go over a card takes its place, and below all cards the last one", () => {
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
  expect(points.map(([x, y]) => indexAt(spots, x, y))).toEqual([0, 1, 2, 3]);
});
