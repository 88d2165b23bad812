import { expect, test } from "vitest";
import { iconOf } from "./projectSigns";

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
])("a project gets an icon only from a word that says so: %s", (name, icon) => expect(iconOf({ name })).toBe(icon));
