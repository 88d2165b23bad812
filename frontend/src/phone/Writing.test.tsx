// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { type Mock, afterEach, beforeEach, expect, test, vi } from "vitest";
import "../../test/patience";

const field = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Write" });

/** The page as a phone opens it anew, with what the last one has left there. */
async function open(onSend: (text: string, files: string[], request: string) => Promise<unknown>, hasCome = false) {
  cleanup();
  vi.resetModules();
  const { Writing } = await import("./Writing");
  render(<Writing place="chat" to="Ann" label="Write" onSend={onSend} hasCome={() => hasCome} />);
}

beforeEach(async () => {
  localStorage.clear();
  await open(() => new Promise(() => undefined)); // no answer ever comes
  fireEvent.change(field(), { target: { value: "Buy tea" } });
  fireEvent.click(screen.getByRole("button", { name: "Send" }));
  await waitFor(() => expect(localStorage.getItem("tavrel-drafts")).toContain("sent"));
});
afterEach(cleanup);

test("a message that has come while the page was thrown out leaves the field", async () => {
  await open(async () => undefined, true);
  await waitFor(() => expect(field().value).toBe(""));
});

test("one that may not have come is sent as the same request", async () => {
  const { sent } = JSON.parse(localStorage.getItem("tavrel-drafts")!).chat;
  const send = vi.fn(async () => undefined);
  await open(send);
  fireEvent.click(screen.getByRole("button", { name: "Send" }));
  await waitFor(() => expect(send).toHaveBeenCalledWith("Buy tea", [], sent));
  await waitFor(() => expect(field().value).toBe(""));
});

test.each([
  ["goes once more by itself, as the same request, and is told of when that fails", "Buy tea", 2],
  ["stays with whoever has gone on writing", "Buy tea and cups", 1],
])("what met a gap in the connection %s", async (_, text, times) => {
  localStorage.clear();
  const send = vi.fn(async (..._: [string, string[], string]) => {
    const { Away } = await import("./talk/road");
    throw new Away();
  });
  await open(send);
  const { away } = await import("./talk/computer");
  away.set({ why: "asleep", since: 0 });
  fireEvent.change(field(), { target: { value: "Buy tea" } });
  fireEvent.click(screen.getByRole("button", { name: "Send" }));
  await screen.findByText("The computer doesn't answer. Your message stays in the field.");
  fireEvent.change(field(), { target: { value: text } });
  await act(async () => away.set(undefined));
  await waitFor(() => expect(screen.queryAllByText(/Your text is still here/)).toHaveLength(times - 1));
  expect(send).toHaveBeenCalledTimes(times);
  expect(new Set(send.mock.calls.map(([, , request]) => request)).size).toBe(1);
  expect(field().value).toBe(text);
});

/** Sends into a gap in the connection, and looks at another chat with the same agent or does something else. */
async function leaveInGap(send: Mock<() => Promise<unknown>>, isThere: boolean) {
  localStorage.clear();
  const elsewhere = vi.fn(async () => undefined);
  await open(send);
  const { Away } = await import("./talk/road");
  send.mockRejectedValueOnce(new Away());
  const { Writing } = await import("./Writing");
  const { away } = await import("./talk/computer");
  away.set({ why: "asleep", since: 0 });
  fireEvent.change(field(), { target: { value: "Buy tea" } });
  fireEvent.click(screen.getByRole("button", { name: "Send" }));
  await screen.findByText("The computer doesn't answer. Your message stays in the field.");
  cleanup();
  if (isThere) render(<Writing place="chat" to="Ann" label="Write" onSend={elsewhere} />);
  await act(async () => away.set(undefined));
  await waitFor(() => expect(send).toHaveBeenCalledTimes(2));
  expect(elsewhere).not.toHaveBeenCalled();
}

test.each([
  ["looks at another chat with the same agent", true],
  ["does something else", false],
])("it goes where it was meant to while the person %s", async (_, isThere) => {
  await leaveInGap(
    vi.fn(async () => undefined),
    isThere,
  );
  await waitFor(() => expect(localStorage.getItem("tavrel-drafts")).toBe("{}"));
});

test("why it couldn't go there is told where the person writes by then", async () => {
  await leaveInGap(vi.fn().mockRejectedValue("This chat is gone"), true);
  await screen.findByText("This chat is gone");
  expect(field().value).toBe("Buy tea");
});
