import { expect, test } from "vitest";
import { highlight } from "./highlight";

test.each([
  ["ini", "a"],
  ["c", "a\n"],
  ["typescript", "_"],
  ["markdown", "["],
])("text in %s that would take long to highlight stays plain", (language, piece) => {
  const text = piece.repeat(30_000);
  expect(highlight(text, language)).toBe(text);
  expect(highlight("a = [1]; // one\n".repeat(1_000), language)).toBeTypeOf("object");
});
