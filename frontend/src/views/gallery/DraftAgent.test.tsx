// @vitest-environment happy-dom
import { act, fireEvent, render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { navigate } from "../../frame/route";
import { DraftAgent } from "./DraftAgent";

const { call, notify } = vi.hoisted(() => ({ call: vi.fn(), notify: vi.fn() }));
vi.mock("../../bridge/call", async (original) => ({ ...(await original<object>()), call }));
vi.mock("../../components/Toast", async (original) => ({ ...(await original<object>()), notify }));

test("a drafted agent is opened in its form, unless the user has left the page", async () => {
  const page = render(<DraftAgent />);
  call.mockResolvedValue({ name: "Mia", role: "Reads the post", permission: "ask" });
  const draft = (meanwhile?: () => void) =>
    act(async () => {
      navigate("agents", "gallery");
      fireEvent.change(page.getByRole("textbox"), { target: { value: "Somebody for the post" } });
      fireEvent.click(page.getByRole("button"));
      meanwhile?.();
    });

  await draft();
  expect(location.hash).toBe("#/agents/new");

  await draft(() => navigate("chat"));
  expect(location.hash).toBe("#/chat");
  act(() => notify.mock.lastCall![1].run());
  expect(location.hash).toBe("#/agents/new");
});
