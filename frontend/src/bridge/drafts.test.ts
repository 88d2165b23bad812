// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { dropUnsaved, hasUnsaved, setUnsaved, useUnsaved } from "./drafts";

test("dropping a record's unsaved changes keeps those of other records", () => {
  const places = ["agents/1", "agents/1/skills", "agents/12"];
  for (const place of places) setUnsaved(place, { name: "Ada" });
  dropUnsaved("agents/1");
  expect(places.map(hasUnsaved)).toEqual([false, false, true]);
});

test("changes made while a form is being saved are kept", () => {
  const form = renderHook(() => useUnsaved("projects/1", { name: "", description: "" })).result;
  act(() => form.current.change({ name: "Garden" }));
  const saved = form.current.changes;
  act(() => form.current.change({ description: "Roses" }));
  act(() => form.current.discard(saved));
  expect(form.current.changes).toEqual({ description: "Roses" });
});
