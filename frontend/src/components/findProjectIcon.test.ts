import { expect, test } from "vitest";
import { findProjectIcon } from "./findProjectIcon";

test.each([
  ["Web zahradnictví", "dock-web"],
  ["Letní hry", "game"],
  ["E-maily", "mail"],
  ["Email campaign", "mail"],
  ["Trading bot", "bot"],
  ["Rodinný dům", "house"],
  ["Zahrada Novákovi", undefined],
  ["Hradec Králové", undefined],
  ["Flowers for the town hall", undefined],
  ["Botanická zahrada", undefined],
  ["Chata na Šumavě", undefined],
  ["Profit 2027", undefined],
])("a project's icon is found only by the beginning of a word: %s", (name, icon) =>
  expect(findProjectIcon({ name })).toBe(icon),
);
