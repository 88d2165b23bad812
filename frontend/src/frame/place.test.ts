// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

test("a link of an agent that is no address leaves a window that opens again", async () => {
  location.hash = "#/chat/100%";
  vi.resetModules();
  const { currentPlace } = await import("./place");
  expect(currentPlace()).toEqual({ page: "chat", rest: ["100%"] });
});
