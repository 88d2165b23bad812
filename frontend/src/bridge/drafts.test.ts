// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { dropUnsaved, hasUnsaved, keepUnsaved, useUnsaved } from "./drafts";

test("what was not saved goes with its record, and that of others stays", () => {
  const places = ["agents/1", "agents/1/skills", "agents/12"];
  for (const place of places) keepUnsaved(place, { name: "Ada" });
  dropUnsaved("agents/1");
  expect(places.map(hasUnsaved)).toEqual([false, false, true]);
});

test("what is written while a form is being saved stays in it", () => {
  const form = renderHook(() => useUnsaved("projects/1", { name: "", description: "" })).result;
  act(() => form.current.change({ name: "Garden" }));
  const saved = form.current.changes;
  act(() => form.current.change({ description: "Roses" }));
  act(() => form.current.forget(saved));
  expect(form.current.changes).toEqual({ description: "Roses" });
});
