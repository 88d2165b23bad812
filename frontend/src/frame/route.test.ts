// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

test("an address with an invalid escape sequence can be opened", async () => {
  location.hash = "#/chat/100%";
  vi.resetModules();
  const { currentRoute } = await import("./route");
  expect(currentRoute()).toEqual({ page: "chat", rest: ["100%"] });
});
