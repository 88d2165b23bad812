// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { etagOf } from "./polling";

test("the ETag of a response has its length and FNV-1a hash", () => {
  expect(etagOf(new TextEncoder().encode("foobar"))).toBe("6-bf9cf968");
});
