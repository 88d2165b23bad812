// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { explain } from "../../texts/problems";
import { nameWishes, post } from "./computer";
import { Away } from "./road";

test("a wish that comes again because nobody was behind the proxy is the same one for the computer", async () => {
  const answers = [502, 200];
  const sent: string[] = [];
  class Road {
    upload = {};
    status = 0;
    response = new ArrayBuffer(0);
    onload?: () => void;
    open = () => undefined;
    setRequestHeader = () => undefined;
    getResponseHeader = () => null;
    send(body: string) {
      sent.push(body);
      this.status = answers.shift()!;
      this.onload!();
    }
  }
  vi.stubGlobal("XMLHttpRequest", Road);
  const nameOf = nameWishes();
  const create = (agent: object) => post("/api/agent", agent, nameOf(agent));
  await expect(create({ name: "Ben" })).rejects.toBeInstanceOf(Away);
  await create({ name: "Ben" });
  expect(sent[1]).toBe(sent[0]);
  expect(nameOf({ name: "Ann" })).not.toBe(nameOf({ name: "Ben" }));
});

test("whoever presses something while the computer is away reads why, and no more", () => {
  expect(explain(new Away("The computer is not available."))).toBe("The computer is not available.");
});
