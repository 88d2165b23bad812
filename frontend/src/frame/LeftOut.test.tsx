// @vitest-environment happy-dom
import { act, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { workspace } from "../bridge/workspace";
import { LeftOut } from "./LeftOut";

test("who has put away the notice of damaged records hears of those that break after a repair", () => {
  const damaged = (unreadable: number) => act(() => workspace.set((now) => ({ ...now, state: "ready", unreadable })));
  render(<LeftOut />);
  const notice = () => screen.queryByRole("status")?.textContent ?? "";
  damaged(2);
  act(() => screen.getByText("Not now").click());
  expect(notice()).toBe("");
  damaged(3);
  expect(notice()).toContain("3 records");
  damaged(0);
  damaged(1);
  expect(notice()).toContain("1 record ");
});
