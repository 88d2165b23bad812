import { expect, test } from "vitest";
import { placeOf } from "./found";
import type { Entry } from "./timeline";

const said = ["Kolik stojí Čaj?", "Čaj stojí sto korun.", "A káva?", "Sto deset."].map((text, index): Entry => ({
  kind: "asked",
  key: String(index),
  text,
  files: [],
  added: false,
}));

test.each([
  [["caj"], 1],
  [["caj", "kolik"], 0],
  [["sto", "korun"], 1],
  [["sto"], 3],
  [["mleko"], -1],
])("the words %j stand in message %i", (words, place) => {
  expect(placeOf(said, words)).toBe(place);
});
