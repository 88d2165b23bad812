import { expect, test } from "vitest";
import { cellsOf } from "./collage";
import { type Draft, type Kind, draftOf, firstDraft, kindOf, requestOf, titleLines } from "./draft";
import { type LibraryCopy, type Job, latestJobFor } from "./media";

const copy = (id: string, type: LibraryCopy["type"]) =>
  ({ id, type, name: id, projectId: "shop", createdAt: 1 }) as LibraryCopy;
const all = [copy("clip", "video"), copy("photo", "image"), copy("other", "image")];
const lengths = { clip: 38.04 };

test("the choices of a finished job are restored from its request", () => {
  const cases: [Kind, string[], Partial<Draft>][] = [
    ["video", ["clip"], { start: 4, end: 21.5, withoutSilence: true, shapes: ["square", "portrait"] }],
    ["video", ["photo", "clip"], { title: "Rye", transition: "", moving: false, photoSeconds: 5 }],
    ["photos", ["photo"], { focusX: 0.25, slices: 3, logo: true }],
    ["photos", ["photo", "other"], { focuses: { other: { focusX: 0, focusY: 0.5 } } }],
    ["collage", ["photo", "other"], { layout: "before-after", title: "Then and now" }],
    ["cover", ["clip"], { moment: 12.3, whole: true }],
  ];
  for (const [kind, sources, choices] of cases) {
    const pieces = sources.map((id) => all.find((one) => one.id === id)!);
    const request = requestOf(kind, { ...firstDraft(kind, sources), ...choices }, pieces, lengths);
    const { sources: of, formats, options } = request;
    const job: Job = { options, formats, sources: of, id: "job", status: "ready", progress: 100, createdAt: 1 };
    expect(kindOf(job, pieces), kind).toBe(kind);
    expect(draftOf(kind, job), kind).toMatchObject({ ...choices, shapes: formats });
    expect(latestJobFor([job], requestOf(kind, draftOf(kind, job), pieces, lengths)), kind).toBe(job);
  }
});

test("a single clip is limited to three minutes", () => {
  const { options } = requestOf("video", firstDraft("video", ["clip"]), [all[0]!], { clip: 400 });
  expect(options).toMatchObject({ start: 0, duration: 180 });
});

test("the preview of a collage has the layout of the result", () => {
  const sizes = (cells: ReturnType<typeof cellsOf>) => cells.map(({ x, y, width, height }) => [x, y, width, height]);
  expect(sizes(cellsOf("row", 1080, 1080, 3)).map(([x, , width]) => [x, width])).toEqual([
    [0, 352],
    [364, 352],
    [728, 352],
  ]);
  expect(sizes(cellsOf("grid", 1080, 1080, 3))).toEqual([
    [0, 0, 534, 534],
    [546, 0, 534, 534],
    [0, 546, 1080, 534],
  ]);
  expect(sizes(cellsOf("hero", 1080, 1080, 3))).toEqual([
    [0, 0, 1080, 640],
    [0, 652, 534, 428],
    [546, 652, 534, 428],
  ]);
  expect(cellsOf("grid", 1080, 1920, 5).map(({ y }) => y)).toEqual([0, 0, 644, 644, 1288]);
});

test("a title is wrapped like in the finished picture", () => {
  expect(titleLines("Rye with caraway, every Wednesday", "portrait")).toEqual({
    size: 43,
    lines: ["Rye with caraway,", "every Wednesday"],
  });
  expect(titleLines("Donaudampfschifffahrtsgesellschaft", "portrait").lines).toEqual([
    "Donaudampfschifffahrtsgesells-",
    "chaft",
  ]);
  expect(
    titleLines("水曜日に焼きたてのキャラウェイ入りライ麦パン", "portrait").lines.map((line) => line.length),
  ).toEqual([14, 8]);
});
