// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { looks, themes } from "./themes";

const read = (file: string) => readFileSync(new URL(file, import.meta.url), "utf8");

const palettes = Object.fromEntries(
  [...read("./themes.css").matchAll(/\[data-theme="(\w+)"\] \{([^}]*)\}/g)].map(([, name, body]) => [
    name!,
    Object.fromEntries([...body!.matchAll(/--([\w-]+): (#\w{6});/g)].map(([, token, color]) => [token!, color!])),
  ]),
);

function luminance(color: string) {
  const [red, green, blue] = [1, 3, 5].map((at) => {
    const part = Number.parseInt(color.slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function contrast(left: string, right: string) {
  const [dark, light] = [luminance(left), luminance(right)].sort((a, b) => a - b) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}

const surfaces = ["ground", "pane", "raised", "sunken", "you-wash", "agent-wash"];
const texts = ["ink", "ink-soft", "ink-faint", "you-ink", "agent-ink", "good", "warn", "bad"];
const pairs = [
  ...texts.flatMap((text) => surfaces.map((surface) => [text, surface])),
  ["on-you", "you"],
  ["on-agent", "agent"],
  ["on-deep", "deep"],
  ["on-deep-soft", "deep"],
] as [string, string][];

test.each(Object.keys(themes).filter((theme) => theme !== "system"))(
  "every text of the theme %s is readable on every surface",
  (theme) => {
    const palette = palettes[theme]!;
    const tooWeak = pairs.filter(([text, surface]) => contrast(palette[text]!, palette[surface]!) < 4.5);
    expect(tooWeak).toEqual([]);
  },
);

test("every look that can be chosen has its shapes", () => {
  const drawn = [...read("./looks.css").matchAll(/^\[data-look="(\w+)"\]/gm)].map(([, look]) => look);
  // The classic look has no rules of its own: it is what the others are based on.
  expect(new Set([...drawn, "classic"])).toEqual(new Set(Object.keys(looks)));
});
