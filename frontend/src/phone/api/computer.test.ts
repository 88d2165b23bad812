// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { explain } from "../../texts/problems";
import { createRequestIds, post } from "./computer";
import { UnreachableError } from "./transport";

test("a request that is repeated after a proxy error keeps its request id", async () => {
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
  const requestIdOf = createRequestIds();
  const create = (agent: object) => post("/api/agent", agent, requestIdOf(agent));
  await expect(create({ name: "Ben" })).rejects.toBeInstanceOf(UnreachableError);
  await create({ name: "Ben" });
  expect(sent[1]).toBe(sent[0]);
  expect(requestIdOf({ name: "Ann" })).not.toBe(requestIdOf({ name: "Ben" }));
});

test("the message about an unreachable computer is shown unchanged", () => {
  expect(explain(new UnreachableError("The computer is not available."))).toBe("The computer is not available.");
});
