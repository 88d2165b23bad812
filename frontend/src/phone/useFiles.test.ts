// @vitest-environment happy-dom
import { renderHook, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { bringFiles, useFiles } from "./useFiles";

vi.mock("./keptFiles", () => {
  const chosen = (days: number) => Date.now() - days * 86_400_000;
  const keptOf = (days: number) => ({
    id: chosen(days),
    place: "chat",
    file: new File([], ""),
    path: `/chosen/${days}`,
  });
  return { keptFiles: async () => [0, 3].map(keptOf), keepFile: async () => undefined };
});
vi.mock("./talk/computer", () => ({ upload: async () => "/anew" }));

test("a photo that was chosen days ago comes to the computer again, which has thrown it out", async () => {
  const { result } = renderHook(() => useFiles("chat"));
  await waitFor(() => expect(result.current).toHaveLength(2));
  expect(await bringFiles(result.current.map(({ id }) => id))).toEqual(["/chosen/0", "/anew"]);
});
