import { expect, test } from "vitest";
import { personaList } from "../../../vite.faces";
import { allFaces, unusedFace, shapesOf } from "./index";

test("every face is different, and unknown names get the default face", () => {
  expect(new Set(allFaces.map(shapesOf)).size).toBe(allFaces.length);
  for (const unknown of [undefined, "", "draw-4711", "01-tiko", "v3-pepa", "constructor"])
    expect(shapesOf(unknown)).toBe(shapesOf("zozeva"));
});

test("a new agent gets an unused face", () => {
  const [last, ...worn] = allFaces;
  expect(unusedFace(worn)).toBe(last);
  expect(allFaces).toContain(unusedFace(allFaces));
});

test("every persona in the list for other devices has a face and a color, and keeps its position", () => {
  const list = personaList();
  expect(list.filter(({ id, accent }) => !allFaces.includes(`v3-${id}`) || !/^#[0-9a-f]{6}$/.test(accent))).toEqual([]);
  expect(list[0]).toMatchObject({ id: "01-tiko", accent: "#53e0cc", animated: "01-tiko-animated.svg" });
  expect(list).toHaveLength(110);
});
