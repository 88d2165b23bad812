// @vitest-environment happy-dom
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import FormattedText from "./FormattedText";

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
