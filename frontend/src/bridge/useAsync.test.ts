// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useAsync } from "./useAsync";

test("a late result of an earlier call is ignored", async () => {
  const answers: Record<string, (value: string) => void> = {};
  const ask = (of: string) => new Promise<string>((answer) => (answers[of] = answer));
  const view = renderHook(({ of }) => useAsync(() => ask(of), [of]), { initialProps: { of: "Monday" } });
  view.rerender({ of: "Tuesday" });
  await act(async () => answers.Tuesday!("Rain"));
  await act(async () => answers.Monday!("Sun"));
  expect(view.result.current.value).toBe("Rain");
});
