// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";

const call = vi.hoisted(() => vi.fn());
vi.mock("../bridge/call", async (original) => ({ ...(await original<object>()), call }));

const { default: FormattedText } = await import("./FormattedText");

test("a link that is explained at the end of an answer leads there once all of it has come", () => {
  const text = "See [the page][1].\n\nMore words.\n\nThe end.\n\n[1]: https://example.org/long";
  const { rerender } = render(<FormattedText growing text="" />);
  for (let length = 1; length <= text.length; length++)
    rerender(<FormattedText growing text={text.slice(0, length)} />);
  rerender(<FormattedText text={text} />);
  expect(screen.getByText("the page").getAttribute("href")).toBe("https://example.org/long");
});

test("the address of a letter can be read and copied, as no program opens it from here", () => {
  const { container } = render(
    <FormattedText text="Ask [Ana](mailto:ana@example.org?subject=Tea) or bo@example.org" />,
  );
  expect(container.textContent).toBe("Ask Ana (ana@example.org) or bo@example.org");
  expect(container.querySelector("a")).toBeNull();
});

test("a whole path opens what is there, and stays a text where nothing is", async () => {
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
  const { container } = render(
    <FormattedText
      text={
        "The newsletter is in /home/ana/news-1. Its page: `/home/ana/My page.html`, not /home/ana/gone or either/or."
      }
    />,
  );
  fireEvent.click(await screen.findByText("/home/ana/news-1"));
  expect(call).toHaveBeenLastCalledWith("open_local", { path: "/home/ana/news-1" });
  expect([...container.querySelectorAll("a")].map((link) => link.textContent)).toEqual([
    "/home/ana/news-1",
    "/home/ana/My page.html",
  ]);
  expect(call.mock.calls.filter(([command]) => command === "file_cards")).toEqual([
    ["file_cards", { paths: ["/home/ana/news-1", "/home/ana/My page.html", "/home/ana/gone"], folders: true }],
  ]);
});
