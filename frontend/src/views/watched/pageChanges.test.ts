// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { parseChanges } from "./pageChanges";

const report = `
https://jobs.example/: first check by the app (no earlier copy to compare).

https://flats.example/brno changed since the last check:
+ Two rooms &ndash; with balcony
- One room

https://gone.example/: first check by the app (no earlier copy to compare). [PAGE NOT AVAILABLE: cannot connect]
`;

test("the agent's report on watched pages is parsed into one change for each page", () => {
  expect(parseChanges(report)).toEqual([
    { address: "https://jobs.example/", removed: [], added: [], note: "first" },
    { address: "https://flats.example/brno", removed: ["One room"], added: ["Two rooms – with balcony"] },
    { address: "https://gone.example/", removed: [], added: [], note: "cannot connect" },
  ]);
});
