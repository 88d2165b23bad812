import { expect, test } from "vitest";
import { markdownToHtml } from "./markdownToHtml";

test("a copied answer keeps its formatting as HTML, without scripts and unsafe links", () => {
  const cases: [text: string, html: string][] = [
    ["**Einstieg:** 10 < 20", "<p><strong>Einstieg:</strong> 10 &lt; 20</p>"],
    ["- [x] Termin\n- [ ] Brief", "<ul><li>☑ Termin</li><li>☐ Brief</li></ul>"],
    [
      "3. Januar\n5. Januar\n6. Januar\n\nText\n\n1. a\n1. b",
      '<ol start="3"><li>Januar</li><li value="5">Januar</li><li>Januar</li></ol><p>Text</p><ol><li>a</li><li>b</li></ol>',
    ],
    ["a <img src=x onerror=alert(1)> b", "<p>a &lt;img src=x onerror=alert(1)&gt; b</p>"],
    ["[a](https://a.example) [b](javascript:b)", '<p><a href="https://a.example">a</a> b</p>'],
    ["![Tafelbild](/home/jonas/a.png)", "<p>Tafelbild</p>"],
    [
      "> [!WARNING]\n> Hot **water**",
      "<blockquote><p><strong>Warning</strong><br>Hot <strong>water</strong></p></blockquote>",
    ],
    ["> [!x]\n> a", "<blockquote><p>[!x]a</p></blockquote>"],
    [
      "Tea[^1] and [^0-9]\n[^1]: From *Assam*\n[^2]: https://a.example",
      '<p>Tea<sup>1</sup> and [^0-9]</p><p><sup>1</sup> From <em>Assam</em></p><p><sup>2</sup> <a href="https://a.example">https://a.example</a></p>',
    ],
    ["\\(a < b\\) und\n\n$$x_1$$", "<p>\\(a &lt; b\\) und</p>$$x_1$$"],
  ];
  for (const [text, html] of cases) expect(markdownToHtml(text).replace(/\n/g, "")).toBe(html);
  const table = markdownToHtml("|a|\n|-|\n|1<br>2<br/>3 <b>|");
  expect(table).toContain('<table border="1"');
  expect(table).toContain("<td>1<br>2<br>3 &lt;b&gt;</td>");
});
