// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { followPresses } from "./presses";

test("the second press of two goes nowhere but to what was pressed first", () => {
  const heard: string[] = [];
  const button = (name: string) => {
    const made = document.createElement("button");
    made.innerHTML = "<span></span>";
    made.onclick = () => heard.push(name);
    document.body.replaceChildren(made);
    return made.firstChild!;
  };
  const press = (at: Node, detail: number) => at.dispatchEvent(new MouseEvent("click", { detail, bubbles: true }));
  const end = followPresses();

  press(button("create"), 1);
  const next = button("next");
  press(next, 2);
  press(next, 3); // a triple click is intentional
  press(next, 1);
  press(next, 2);
  press(button("by keyboard"), 0);
  expect(heard).toEqual(["create", "next", "next", "next", "by keyboard"]);
  end();
});
