import { expect, test } from "vitest";
import { ownName } from "./finding";
import { readPages } from "./pages";

test("one paste has the keys of all Pages and of their Instagram accounts", () => {
  const page = { id: "12", name: "Bakery", access_token: "EAAB", instagram_business_account: { id: "17" } };
  const answer = `Response: ${JSON.stringify({ data: [page, { id: "13", access_token: "EAAC" }, { id: "14" }] }, null, 2)}\n`;
  expect(readPages(answer)).toEqual([
    { platform: "instagram", credentials: { pageId: "12", pageToken: "EAAB", igUserId: "17" } },
    { platform: "facebook", credentials: { pageId: "12", pageToken: "EAAB" } },
    { platform: "facebook", credentials: { pageId: "13", pageToken: "EAAC" } },
  ]);
  expect(readPages(answer.slice(0, 60))).toEqual([]);
});

test("no two channels have one name, because agents tell them apart by it", () => {
  const taken = ["Anna Horák", "Anna Horák (YouTube)"];
  expect(ownName("Anna Horák", "linkedin", taken)).toBe("Anna Horák (LinkedIn)");
  expect(taken).not.toContain(ownName("Anna Horák", "youtube", taken));
  expect(ownName(" ", "discord", taken)).toBe("Discord");
  const long = ownName("Žluťoučký kůň ".repeat(10), "instagram", []);
  expect(new TextEncoder().encode(long).length).toBeLessThanOrEqual(80);
});
