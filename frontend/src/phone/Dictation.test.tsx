// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { Dictation } from "./Dictation";

const microphone = vi.hoisted(() => ({ startRecording: vi.fn(), drop: vi.fn(), starts: () => {} }));

vi.mock("./api/computer", () => ({ post: () => Promise.resolve() }));
vi.mock("./api/recorder", () => ({
  requireSpeechModel: () => new Promise(() => {}), // on a slow connection, the user is done before the computer answers
  startRecording: microphone.startRecording,
}));

const onWords = vi.fn();

function open() {
  const listening = { end: () => Promise.resolve("Buy tea"), drop: microphone.drop };
  microphone.startRecording.mockImplementation(
    () => new Promise((resolve) => (microphone.starts = () => resolve(listening))),
  );
  render(<Dictation onWords={onWords} onClose={cleanup} />);
}

const press = (name: string) => act(async () => fireEvent.click(screen.getByRole("button", { name })));
const start = () => act(async () => microphone.starts());

afterEach(() => {
  cleanup();
  vi.clearAllMocks();
});

test("records only once if done is pressed before the microphone has started", async () => {
  open();
  await press("Done");
  await start();
  await press("Done");
  expect(microphone.startRecording).toHaveBeenCalledTimes(1);
  expect(onWords.mock.calls).toEqual([["Buy tea"]]);
});

test("keeps the words if the user opens another view, but not if they discard them", async () => {
  open();
  await start();
  await act(async () => cleanup());
  expect(onWords.mock.calls).toEqual([["Buy tea"]]);

  open();
  await start();
  await press("Discard");
  expect(microphone.drop).toHaveBeenCalled();
  expect(onWords).toHaveBeenCalledTimes(1);
});
