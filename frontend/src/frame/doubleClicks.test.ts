// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { ignoreStrayDoubleClicks } from "./doubleClicks";

test("the second click of a double click is ignored if it hits another element", () => {
  const clicked: string[] = [];
  const button = (name: string) => {
    const made = document.createElement("button");
    made.innerHTML = "<span></span>";
    made.onclick = () => clicked.push(name);
    document.body.replaceChildren(made);
    return made.firstChild!;
  };
  const press = (at: Node, detail: number) => at.dispatchEvent(new MouseEvent("click", { detail, bubbles: true }));
  const end = ignoreStrayDoubleClicks();

  press(button("create"), 1);
  const next = button("next");
  press(next, 2);
  press(next, 3); // a triple click is intentional
  press(next, 1);
  press(next, 2);
  press(button("by keyboard"), 0);
  expect(clicked).toEqual(["create", "next", "next", "next", "by keyboard"]);
  end();
});
