import { expect, test } from "vitest";
import { personaList } from "../../../vite.faces";
import { allFaces, freshFace, shapesOf } from "./index";

test("every face is somebody of its own, and what names none is Zozeva", () => {
  expect(new Set(allFaces.map(shapesOf)).size).toBe(allFaces.length);
  for (const unknown of [undefined, "", "draw-4711", "01-tiko", "v3-pepa", "constructor"])
    expect(shapesOf(unknown)).toBe(shapesOf("zozeva"));
});

test("a new agent gets a face that nobody wears", () => {
  const [last, ...worn] = allFaces;
  expect(freshFace(worn)).toBe(last);
  expect(allFaces).toContain(freshFace(allFaces));
});

test("whoever stands in the list for other devices has a drawing and a colour, and keeps the place that they know", () => {
  const list = personaList();
  expect(list.filter(({ id, accent }) => !allFaces.includes(`v3-${id}`) || !/^#[0-9a-f]{6}$/.test(accent))).toEqual([]);
  expect(list[0]).toMatchObject({ id: "01-tiko", accent: "#53e0cc", animated: "01-tiko-animated.svg" });
  expect(list).toHaveLength(110);
});
