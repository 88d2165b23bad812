// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { showInLine, showUnseen } from "./unseen";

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
])("what would hide something has a mark: %j", (text, shown) => expect(showUnseen(text)).toBe(shown));

test("usual texts stay as they are", () => {
  const text = "def a():\n\treturn 'Žluťoučký kůň, 你好, ❤️ 👩🏽‍💻'\n\n\ndef b():\n\tpass\n";
  expect(showUnseen(text)).toBe(text);
  expect(showUnseen("one\r\ntwo")).toBe("one\ntwo");
});

test("a name stays in its line", () => expect(showInLine("notes\n+++ b/other")).toBe("notes ⟨↵⟩ +++ b/other"));
