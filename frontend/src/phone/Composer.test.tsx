// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import "../../test/asyncTimeout";

/** Requests to the computer, and its answer. If there is none, it may have received them all the same. */
const requests: { path: string; request: string; text?: string; taskId?: string; conversationId?: string }[] = [];
let answer: object | undefined;

vi.mock("./api/transport", async (original) => {
  const transport = await original<typeof import("./api/transport")>();
  const sendDirectly = async ({ path, body }: import("./api/transport").ComputerRequest) => {
    if (body) requests.push({ path, ...JSON.parse(body as string) });
    if (!answer) throw new transport.UnreachableError();
    const bytes = new TextEncoder().encode(JSON.stringify(answer));
    return { status: "error" in answer ? 400 : 200, type: "application/json", bytes };
  };
  return { ...transport, sendDirectly };
});

/** Opens the page as a phone does after closing it, with the data that is still stored. */
async function open(conversationId = "first") {
  cleanup();
  vi.resetModules();
  const { startOutbox } = await import("./outbox");
  startOutbox();
  await show(conversationId);
}

async function show(conversationId: string) {
  cleanup();
  const { Composer } = await import("./Composer");
  const { send } = await import("./outbox");
  const goal = { agentId: "ann", conversationId };
  render(<Composer place="ann" to="Ann" label="Write" onSend={(written) => send(written, goal)} />);
}

const field = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Write" });
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const sent = () => requests.filter(({ path }) => path === "/api/send");

async function say(text: string) {
  fireEvent.change(field(), { target: { value: text } });
  press("Send");
  await waitFor(() => expect(field().value).toBe(""));
}

/** Lets the computer answer, and polls it as the page does every few seconds. */
async function wake(says: object = {}) {
  answer = says;
  const { get } = await import("./api/computer");
  await act(() => get("/api/state").catch(() => undefined));
}

beforeEach(async () => {
  localStorage.clear();
  requests.length = 0;
  answer = undefined;
  await open();
  await say("Buy tea");
  await screen.findByText("Waiting for your computer");
});
afterEach(cleanup);

test("messages written while the computer is unreachable are sent in order to their own chat", async () => {
  await say("And cups");
  await show("second");
  screen.getByText("Buy tea");
  requests.length = 0;
  await wake();
  await waitFor(() => expect(screen.queryByRole("article")).toBeNull());
  expect(sent().map(({ text, conversationId }) => [text, conversationId])).toEqual([
    ["Buy tea", "first"],
    ["And cups", "first"],
  ]);
});

test("a canceled message returns to the field, and its run is canceled", async () => {
  const { request } = sent()[0]!;
  fireEvent.change(field(), { target: { value: "And cups" } });
  // The keyboard stays open. Otherwise the button would move away before the finger is lifted.
  expect(fireEvent.mouseDown(screen.getByRole("button", { name: "Take it back" }))).toBe(false);
  press("Take it back");
  await waitFor(() => expect(field().value).toBe("Buy tea\nAnd cups"));
  requests.length = 0;
  answer = {};
  await open();
  await waitFor(() => expect(requests).toMatchObject([{ path: "/api/cancel", taskId: request }]));
  expect(field().value).toBe("Buy tea\nAnd cups");
});

test("a reloaded page repeats a message with the same request id", async () => {
  answer = {};
  await open();
  await waitFor(() => expect(screen.queryByRole("article")).toBeNull());
  expect(sent()).toHaveLength(2);
  expect(sent()[1]).toEqual(sent()[0]);
});

test("an old or rejected message is sent only when the user asks for it", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 61 * 60_000 });
  await wake();
  await screen.findByText("The computer did not answer in time.");
  expect(sent()).toHaveLength(1);
  answer = { error: "Agent nenalezen." };
  fireEvent.click(screen.getAllByRole("button", { name: "Send" })[0]!);
  await screen.findByText("Agent nenalezen.");
  answer = {};
  fireEvent.click(screen.getAllByRole("button", { name: "Send" })[0]!);
  await waitFor(() => expect(screen.queryByRole("article")).toBeNull());
  vi.useRealTimers();
});
