// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { createRelaySender } from "./relay";
import { UnreachableError } from "./transport";

interface Sent {
  t: string;
  d: string;
}

let sent: Sent[];
let say: (message: object) => void;
let ask: ReturnType<typeof createRelaySender>;

/** Connects, and then sends nothing by itself. */
class SilentSocket {
  static OPEN = 1;
  readyState = 1;
  bufferedAmount = 0;
  onmessage?: (event: { data: string }) => void;
  constructor() {
    say = (message) => this.onmessage!({ data: JSON.stringify(message) });
    queueMicrotask(() => say({ t: "pc", online: true }));
  }
  send = (text: string) => sent.push(JSON.parse(text));
  close = () => undefined;
}

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  vi.stubGlobal("WebSocket", SilentSocket);
  sent = [];
  const { publicKey } = await crypto.subtle.generateKey({ name: "ECDH", namedCurve: "P-256" }, true, ["deriveBits"]);
  ask = createRelaySender("pair", Buffer.from(await crypto.subtle.exportKey("raw", publicKey)).toString("base64url"));
});

const get = (path: string) => ask({ method: "GET", path, headers: {} });
const kinds = () => sent.map(({ t }) => t);

test("a message on a dead connection fails soon, while pictures on a slow one keep loading", async () => {
  const problem = vi.fn();
  const noPicture = vi.fn();
  void get("/api/state").catch(() => undefined);
  void ask({ method: "POST", path: "/api/send", headers: {}, body: "{}" }).catch(problem);
  await vi.waitFor(() => expect(kinds()).toEqual(["hello", "msg", "msg"]));
  vi.advanceTimersByTime(10_000);
  void get("/api/image").catch(noPicture);
  await vi.waitFor(() => expect(sent).toHaveLength(4));
  vi.advanceTimersByTime(10_000);
  await new Promise(setImmediate);
  expect(problem).not.toHaveBeenCalled();
  vi.advanceTimersByTime(6000);
  await vi.waitFor(() => expect(problem).toHaveBeenCalledWith(expect.any(UnreachableError)));
  expect(noPicture).not.toHaveBeenCalled();
});

test("a photo is given minutes to pass a slow connection, and on a dead one it can then be sent again", async () => {
  const problem = vi.fn();
  const body = new Blob([new Uint8Array(1_100_000)]);
  void ask({ method: "POST", path: "/api/upload", headers: {}, body }).catch(problem);
  await vi.waitFor(() => expect(sent.length).toBeGreaterThan(10));
  void get("/api/state").catch(() => undefined);
  await vi.waitFor(() => expect(sent.at(-1)!.d).toMatch(/^[^:]+:0:1:/));
  vi.advanceTimersByTime(200_000);
  await new Promise(setImmediate);
  expect(problem).not.toHaveBeenCalled();
  vi.advanceTimersByTime(60_000);
  await vi.waitFor(() => expect(problem).toHaveBeenCalledWith(expect.any(UnreachableError)));
});

test("requests that wait behind a picture are not repeated while its pieces arrive", async () => {
  void get("/api/image");
  await vi.waitFor(() => expect(kinds()).toEqual(["hello", "msg"]));
  void get("/api/state");
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  const [id] = sent[1]!.d.split(":");
  vi.advanceTimersByTime(15_000);
  say({ t: "msg", d: `${id}:0:3:piece` });
  vi.advanceTimersByTime(15_000);
  say({ t: "msg", d: `${id}:1:3:piece` });
  vi.advanceTimersByTime(15_000);
  vi.useRealTimers();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(kinds()).toEqual(["hello", "msg", "msg"]);
});
