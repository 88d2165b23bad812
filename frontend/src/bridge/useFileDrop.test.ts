// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { handlePastedFiles } from "./useFileDrop";

afterEach(() => document.body.replaceChildren());

test.each([
  ["<div data-writes><textarea></textarea></div>", "textarea", true],
  ["<button>Send</button>", "button", true],
  ["<input>", "input", false],
  ["<dialog open><button>Cancel</button></dialog>", "button", false],
])("copied files that are pasted into %s", (html, selector, areRequested) => {
  const postMessage = vi.fn();
  vi.stubGlobal("webkit", { messageHandlers: { paste: { postMessage } } });
  document.body.innerHTML = html;
  const stop = handlePastedFiles();
  const event = new Event("paste", { bubbles: true, cancelable: true });
  const clipboardData = { types: ["text/uri-list"], getData: () => "" };
  document.querySelector(selector)!.dispatchEvent(Object.assign(event, { clipboardData }));
  stop();
  expect([postMessage.mock.calls.length > 0, event.defaultPrevented]).toEqual([areRequested, areRequested]);
});
