// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Post } from "../../bridge/posts";
import { findPostWarning } from "./rules";

test.each([
  ["é", 1],
  ["“", 1],
  ["…", 2],
  ["日", 2],
  ["👍🏽", 2],
  ["❤️", 2],
  ["👩‍👩‍👧", 2],
  ["🇨🇿", 2],
  ["1️⃣", 2],
  ["https://example.com/a-long-way-to-a-page", 23],
])("X counts %s as %i", (text, length) => {
  const doubt = (letters: number) =>
    findPostWarning({ text: `${"a".repeat(letters)} ${text}`, media: [] as string[] } as Post, { platform: "x" });
  expect(doubt(279 - length)).toBeUndefined();
  expect(doubt(280 - length)).toContain("281");
});

test("a video with pictures causes a warning on networks that don't show the pictures", () => {
  const doubt = (platform: string, ...media: string[]) =>
    findPostWarning({ text: "", media } as unknown as Post, { platform });
  expect(doubt("facebook", "a.jpg", "b.mp4")).toContain("Facebook");
  expect(doubt("tiktok", "a.jpg", "b.mp4")).toContain("TikTok");
  expect(doubt("facebook", "a.jpg", "b.jpg")).toBeUndefined();
  expect(doubt("facebook", "b.mp4")).toBeUndefined();
  expect(doubt("discord", "a.jpg", "b.mp4")).toBeUndefined();
});
