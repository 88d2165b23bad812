// @vitest-environment happy-dom
import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import type { Task } from "../bridge/records";
import { ChangeActions } from "./ChangeActions";

test.each<[string, Partial<Task>, string[]]>([
  ["a run in the folder", {}, ["Undo"]],
  ["a run in a work copy", { isolated: true, pendingMerge: true }, ["Apply", "Discard"]],
  ["an applied work copy", { isolated: true, merged: true }, ["Undo"]],
  ["a lost work copy", { isolated: true, pendingMerge: false }, []],
])("%s has the buttons that work", (_, run, names) => {
  const { container } = render(<ChangeActions task={{ id: "run", checkpoint: "before", ...run } as Task} />);
  expect([...container.querySelectorAll("button")].map(({ textContent }) => textContent)).toEqual(names);
});
