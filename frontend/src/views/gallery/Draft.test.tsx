// @vitest-environment happy-dom
import { act, fireEvent, render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { go } from "../../frame/place";
import { Draft } from "./Draft";

const { call, notify } = vi.hoisted(() => ({ call: vi.fn(), notify: vi.fn() }));
vi.mock("../../bridge/call", async (original) => ({ ...(await original<object>()), call }));
vi.mock("../../parts/Toast", async (original) => ({ ...(await original<object>()), notify }));

test("a drafted agent opens at once, but calls nobody back who has gone elsewhere", async () => {
  const page = render(<Draft />);
  call.mockResolvedValue({ name: "Mia", role: "Reads the post", permission: "ask" });
  const draft = (meanwhile?: () => void) =>
    act(async () => {
      go("agents", "gallery");
      fireEvent.change(page.getByRole("textbox"), { target: { value: "Somebody for the post" } });
      fireEvent.click(page.getByRole("button"));
      meanwhile?.();
    });

  await draft();
  expect(location.hash).toBe("#/agents/new");

  await draft(() => go("chat"));
  expect(location.hash).toBe("#/chat");
  act(() => notify.mock.lastCall![1].run());
  expect(location.hash).toBe("#/agents/new");
});
