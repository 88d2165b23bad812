// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";

afterEach(() => {
  delete window.webkit;
  localStorage.clear();
  vi.resetModules();
});

/**
 * Starts the language as the window does. `stored` is the back end's state, `remembered` the language in the page's own
 * storage.
 */
async function start(stored: object, remembered: string) {
  const saved: unknown[] = [];
  localStorage.setItem("quarn:lang", remembered);
  window.webkit = {
    messageHandlers: {
      tavrel: {
        async postMessage({ command, args }: { command: string; args: object }) {
          if (command === "save_entry") saved.push(args);
          return JSON.stringify(command === "load_state" ? stored : null);
        },
      },
    },
  } as Window["webkit"];
  const state = await import("../bridge/interfaceState");
  const language = await import("./language");
  const texts = await import("../texts");
  await state.loadInterfaceState();
  language.restoreLanguage();
  await language.initLanguage();
  language.syncLanguage();
  await state.flushInterfaceState();
  return { saved, current: texts.currentLanguage };
}

test("the language that the program stored wins over the page's", async () => {
  const { current, saved } = await start({ lang: "de" }, "fr");
  await vi.waitFor(() => expect(current()).toBe("de"), 30_000);
  expect(saved).toEqual([]);
});

test("a language that only the page remembers is stored again", async () => {
  const { current, saved } = await start({}, "fr");
  expect(current()).toBe("fr");
  expect(saved).toEqual([{ key: "lang", value: "fr" }]);
});
