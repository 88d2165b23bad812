import { expect, test } from "vitest";
import { toHtml } from "./formatted";

test("a copied answer keeps its form in a letter, and brings nothing along that would run there", () => {
  const cases: [text: string, html: string][] = [
    ["**Einstieg:** 10 < 20", "<p><strong>Einstieg:</strong> 10 &lt; 20</p>"],
    ["- [x] Termin\n- [ ] Brief", "<ul><li>☑ Termin</li><li>☐ Brief</li></ul>"],
    ["a <img src=x onerror=alert(1)> b", "<p>a &lt;img src=x onerror=alert(1)&gt; b</p>"],
    ["[a](https://a.example) [b](javascript:b)", '<p><a href="https://a.example">a</a> b</p>'],
    ["![Tafelbild](/home/jonas/a.png)", "<p>Tafelbild</p>"],
    ["\\(a < b\\) und\n\n$$x_1$$", "<p>\\(a &lt; b\\) und</p>$$x_1$$"],
  ];
  for (const [text, html] of cases) expect(toHtml(text).replace(/\n/g, "")).toBe(html);
  expect(toHtml("|a|\n|-|\n|1|")).toContain('<table border="1"');
});
