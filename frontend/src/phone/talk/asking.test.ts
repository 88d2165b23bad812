// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { markOf } from "./asking";

test("an answer that the phone has is known to the computer by its mark", () => {
  expect(markOf(new TextEncoder().encode("foobar"))).toBe("6-bf9cf968");
});
