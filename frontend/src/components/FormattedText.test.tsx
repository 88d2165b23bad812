// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import "../../test/asyncTimeout";

const call = vi.hoisted(() => vi.fn());
vi.mock("../bridge/call", async (original) => ({ ...(await original<object>()), call }));

const { default: FormattedText } = await import("./FormattedText");

test("a link whose definition is at the end of an answer works once the answer is complete", () => {
  const text = "See [the page][1].\n\nMore words.\n\nThe end.\n\n[1]: https://example.org/long";
  const { rerender } = render(<FormattedText streaming text="" />);
  for (let length = 1; length <= text.length; length++)
    rerender(<FormattedText streaming text={text.slice(0, length)} />);
  rerender(<FormattedText text={text} />);
  expect(screen.getByText("the page").getAttribute("href")).toBe("https://example.org/long");
});

test("the address of a mailto link is shown as text", () => {
  const { container } = render(
    <FormattedText text="Ask [Ana](mailto:ana@example.org?subject=Tea) or bo@example.org" />,
  );
  expect(container.textContent).toBe("Ask Ana (ana@example.org) or bo@example.org");
  expect(container.querySelector("a")).toBeNull();
});

test("an absolute path is a link if the file exists, otherwise text", async () => {
  call.mockImplementation((command: string) =>
    Promise.resolve(
      command === "file_cards"
        ? [
            { path: "/home/ana/news-1", bytes: 0 },
            { path: "/home/ana/My page.html", bytes: 9 },
          ]
        : null,
    ),
  );
  const text =
    "The newsletter is in /home/ana/news-1. Its page: `/home/ana/My page.html`, not /home/ana/gone or either/or. " +
    "Once more: [/home/ana/news-1](/home/ana/news-1)";
  const { container } = render(<FormattedText text={text} />);
  await screen.findByText("/home/ana/My page.html", { selector: "a *" });
  fireEvent.click(screen.getAllByText("/home/ana/news-1")[0]!);
  expect(call).toHaveBeenLastCalledWith("open_local", { path: "/home/ana/news-1" });
  expect([...container.querySelectorAll("a")].map((link) => link.textContent)).toEqual([
    "/home/ana/news-1",
    "/home/ana/My page.html",
    "/home/ana/news-1",
  ]);
  expect(call.mock.calls.filter(([command]) => command === "file_cards")).toEqual([
    ["file_cards", { paths: ["/home/ana/news-1", "/home/ana/My page.html", "/home/ana/gone"], folders: true }],
  ]);
});

test.each([
  "See [the page](https://example.org/hidden).",
  '[Prices](https://example.org "hidden") and ![a rose](rose.png "hidden")',
  "Fine.\n\n[1]: https://example.org 'hidden'\n\n[1]: https://example.org/hidden",
  "> Fine.\n>\n> [1]: https://example.org 'hidden'",
  "| Day | Work |\n| --- | --- |\n| Monday | Hedge | hidden |",
  "```text hidden\nFine.\n```",
  '```tavrel-news\n{ "summary": "Fine.", "other": "hidden" }\n```',
  "It costs $5\\phantom{hidden}$.",
  "- Fine.\n  <!-- hidden -->",
])("text for the user's approval shows what its formatting would hide: %j", (text) => {
  const { container } = render(<FormattedText forApproval text={text} />);
  expect(container.textContent).toContain("hidden");
});

test("text for the user's approval is formatted, and invisible characters are marked", () => {
  const text =
    "## Offer\n\n50 **roses**&#8203; at Novák\u200B & sons, https://example.org\n\n| A | B |\n| - | - |\n| 1 | 2 \\| 3 |";
  const { container } = render(<FormattedText forApproval text={text} />);
  expect(container.querySelector("strong")!.textContent).toBe("roses");
  expect(container.querySelectorAll("td")).toHaveLength(2);
  expect(container.querySelector("p")!.textContent).toBe(
    "50 roses⟨U+200B⟩ at Novák⟨U+200B⟩ & sons, https://example.org",
  );
});
