import { expect, it } from "vitest";
import { compare } from "./plans";

it("marks the lines in which two texts differ", () => {
  const [before, after] = compare("# Launch\nMay\nInvite Ann\nParty", "# Launch\nJune\nParty\nSleep");
  const changed = (lines: typeof before) => lines.filter((line) => line.changed).map(({ text }) => text);
  expect(changed(before)).toEqual(["May", "Invite Ann"]);
  expect(changed(after)).toEqual(["June", "Sleep"]);
  expect(after.map(({ text }) => text)).toEqual(["# Launch", "June", "Party", "Sleep"]);
});
