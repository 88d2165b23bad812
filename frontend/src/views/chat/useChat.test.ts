// @vitest-environment happy-dom
import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { organize } from "./organize";
import { useChat } from "./useChat";
import "../../../test/asyncTimeout";

const call = vi.hoisted(() => vi.fn());
vi.mock("../../bridge/call", async (original) => ({ ...(await original<object>()), call }));

test("a chat uses the model that was chosen last, here or on the phone", async () => {
  let organization: object = { title: "Offer", chatChoice: null };
  const answers: Record<string, (payload: { patch: object }) => unknown> = {
    runsOfConversation: () => [],
    search: () => ({ total: 0, items: [] }),
    organize: ({ patch }) => (organization = { ...organization, ...patch }),
    conversation: () => ({ header: { id: "chat", type: "native" }, organization, messages: [] }),
  };
  call.mockImplementation(async (_, { action, payload }) => answers[action]?.(payload));
  const chat = renderHook(() => useChat("chat")).result;
  const model = () => chat.current.organization?.chatChoice?.model;
  await waitFor(() => expect(chat.current.organization?.title).toBe("Offer"));

  await act(() => organize("chat", { chatChoice: { accountId: "claude", model: "opus" } }));
  expect(model()).toBe("opus");

  organization = { ...organization, chatChoice: { accountId: "claude", model: "haiku" } };
  const detail = { event: "quarn:task-progress", payload: { status: "phone-updated" } };
  act(() => void window.dispatchEvent(new CustomEvent("tavrel-event", { detail })));
  await waitFor(() => expect(model()).toBe("haiku"));
});
