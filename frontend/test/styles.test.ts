// @vitest-environment node
import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

test("styles use no selectors and units that the window's WebKit handles wrongly", () => {
  const sheets = readdirSync("src", { recursive: true, encoding: "utf8" }).filter((path) => path.endsWith(".css"));
  expect(sheets.length).toBeGreaterThan(50);
  const mishandled = [
    /:has\([^{,]*:empty/, // use `:has(.part > *)` instead
    /@container[^{]*\dpx/, // wrong with large fonts: use rem
  ];
  const code = (path: string) => readFileSync(join("src", path), "utf8").replace(/\/\*[^]*?\*\//g, "");
  expect(sheets.filter((path) => mishandled.some((style) => style.test(code(path))))).toEqual([]);
});
