import { expect, test } from "vitest";
import { toUrl } from "./browser";
import { type PageEvent, createSender, typedText } from "./input";

test.each([
  [{ key: "a" }, "a"],
  [{ key: "Ž", shiftKey: true }, "Ž"],
  [{ key: "Enter" }, "\r"],
  [{ key: "ArrowLeft" }, ""],
  [{ key: "c", ctrlKey: true }, ""],
  // AltGr+V on a Czech keyboard.
  [{ key: "@", ctrlKey: true, altKey: true, altGr: true }, "@"],
])("the key %o writes “%s”", ({ altGr, ...held }: { key: string; altGr?: boolean }, text) => {
  const none = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
  expect(typedText({ ...none, ...held, getModifierState: () => !!altGr })).toBe(text);
});

test("input is sent in order, and consecutive pointer moves are merged", async () => {
  const sent: PageEvent[][] = [];
  let arrive = () => {};
  const send = createSender(
    (events) => {
      sent.push(events);
      return new Promise<void>((resolve) => (arrive = resolve));
    },
    () => undefined,
  );
  void send({ kind: "key", key: "a" });
  for (const x of [1, 2, 3]) void send({ kind: "move", x });
  void send({ kind: "press", x: 3 });
  for (const deltaY of [10, 20]) void send({ kind: "wheel", deltaX: 0, deltaY });
  arrive();
  await new Promise((resolve) => setTimeout(resolve));
  expect(sent).toEqual([
    [{ kind: "key", key: "a" }],
    [
      { kind: "move", x: 3 },
      { kind: "press", x: 3 },
      { kind: "wheel", deltaX: 0, deltaY: 30 },
    ],
  ]);
});

test("local and private addresses are opened without TLS", () => {
  expect(["localhost:3000", "127.0.0.1:8080/a", "192.168.1.1", "localhost.example", "10 cakes"].map(toUrl)).toEqual([
    "http://localhost:3000",
    "http://127.0.0.1:8080/a",
    "http://192.168.1.1",
    "localhost.example",
    "10 cakes",
  ]);
});
