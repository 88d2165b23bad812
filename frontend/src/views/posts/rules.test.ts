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
  const warningFor = (letters: number) =>
    findPostWarning({ text: `${"a".repeat(letters)} ${text}`, media: [] as string[] } as Post, { platform: "x" });
  expect(warningFor(279 - length)).toBeUndefined();
  expect(warningFor(280 - length)).toContain("281");
});

test("a video with pictures causes a warning on networks that don't show the pictures", () => {
  const warningFor = (platform: string, ...media: string[]) =>
    findPostWarning({ text: "", media } as unknown as Post, { platform });
  expect(warningFor("facebook", "a.jpg", "b.mp4")).toContain("Facebook");
  expect(warningFor("tiktok", "a.jpg", "b.mp4")).toContain("TikTok");
  expect(warningFor("facebook", "a.jpg", "b.jpg")).toBeUndefined();
  expect(warningFor("facebook", "b.mp4")).toBeUndefined();
  expect(warningFor("discord", "a.jpg", "b.mp4")).toBeUndefined();
});
