// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { markInvisibleInLine, markInvisible } from "./invisibleCharacters";

test.each([
  ["ls\u202Etxt.exe", "ls⟨U+202E⟩txt.exe"],
  ["a\u200Bb\uFEFF\u00ADc", "a⟨U+200B⟩b⟨U+FEFF⟩⟨U+00AD⟩c"],
  ["echo ok\rrm -rf ~", "echo ok⟨U+000D⟩rm -rf ~"],
  ["\u001B[8mhidden", "⟨U+001B⟩[8mhidden"],
  ["read\u{E0068}\u{E0069}", "read⟨U+E0068⟩⟨U+E0069⟩"],
  ["good\uFE01\u{E0101}", "good⟨U+FE01⟩⟨U+E0101⟩"],
  [`ls\n${" \n".repeat(60)}rm -rf ~`, "ls\n⟨60 empty lines⟩\nrm -rf ~"],
  [`${"\n".repeat(9)}rm -rf ~`, "⟨9 empty lines⟩\nrm -rf ~"],
  [`ls${"\u00A0".repeat(2000)}; rm -rf ~`, "ls ⟨2,000 spaces⟩ ; rm -rf ~"],
])("invisible characters and large gaps are marked: %j", (text, shown) => expect(markInvisible(text)).toBe(shown));

test("ordinary text stays unchanged", () => {
  const text = "def a():\n\treturn 'Žluťoučký kůň, 你好, ❤️ 👩🏽‍💻'\n\n\ndef b():\n\tpass\n";
  expect(markInvisible(text)).toBe(text);
  expect(markInvisible("one\r\ntwo")).toBe("one\ntwo");
});

test("a line break in a name is marked", () =>
  expect(markInvisibleInLine("notes\n+++ b/other")).toBe("notes ⟨↵⟩ +++ b/other"));
