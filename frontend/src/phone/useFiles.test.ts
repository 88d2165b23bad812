// @vitest-environment happy-dom
import { renderHook, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { uploadFiles, useFiles } from "./useFiles";

vi.mock("./unsentFiles", () => {
  const uploaded = (days: number) => {
    const at = Date.now() - days * 86_400_000;
    return { id: at, place: "chat", file: new File([], ""), path: `/chosen/${days}`, uploadedAt: at };
  };
  return { loadUnsentFiles: async () => [0, 3].map(uploaded), saveUnsentFile: async () => undefined };
});
vi.mock("./api/computer", () => {
  let count = 0;
  return { upload: async () => `/anew/${++count}` };
});

test("a file that was uploaded days ago is uploaded again", async () => {
  const { result } = renderHook(() => useFiles("chat"));
  await waitFor(() => expect(result.current).toHaveLength(2));
  const bring = () => uploadFiles(result.current.map(({ id }) => id));
  expect(await bring()).toEqual(["/chosen/0", "/anew/1"]);
  expect(await bring()).toEqual(["/chosen/0", "/anew/1"]);
  // The page can also stay open for days.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3 * 86_400_000 });
  expect(await bring()).toEqual(["/anew/2", "/anew/3"]);
  vi.useRealTimers();
});
