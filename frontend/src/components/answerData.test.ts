import { expect, test } from "vitest";
import { answerInWords } from "./answerData";

const block = (kind: string, data: object) => `\`\`\`tavrel-${kind}\n${JSON.stringify(data)}\n\`\`\``;

test("data blocks of an answer are converted to Markdown", () => {
  const news = {
    summary: "A quiet day.",
    sections: [
      {
        title: "Trade",
        items: [
          { title: "Tea", url: "https://a.example/tea_(leaf)", source: "A", why: "You buy it." },
          { title: "Rain" },
        ],
      },
    ],
    watch: ["The harvest"],
  };
  expect(answerInWords(`Good morning.\n\n${block("news", news)}`)).toBe(
    `Good morning.

A quiet day.

### Trade

- [Tea](https://a.example/tea_%28leaf%29)  
  You buy it.  
  A
- Rain

### What to watch next

- The harvest`,
  );
  const suggestions = [{ title: "Order tea", why: "It runs out.", prompt: "Write to the shop" }];
  expect(answerInWords(block("suggestions", { suggestions }))).toBe(
    "- **Order tea**  \n  It runs out.  \n  Write to the shop",
  );
  const posts = [{ channel: "Bakery", text: "Fresh bread" }];
  expect(answerInWords(`Here is one:\n\n${block("posts", posts)}`)).toBe("Here is one:\n\n**Bakery**\n\nFresh bread");
  for (const broken of ["```tavrel-news\n{\n```", '```tavrel-posts\n[{"text": "Fresh bread"\n```'])
    expect(answerInWords(broken)).toBe(broken);
});
