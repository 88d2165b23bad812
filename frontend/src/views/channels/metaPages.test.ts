import { expect, test } from "vitest";
import { uniqueName } from "./findAccounts";
import { readMetaPages } from "./metaPages";

test("the copied answer contains the keys of all Pages and their Instagram accounts", () => {
  const page = { id: "12", name: "Bakery", access_token: "EAAB", instagram_business_account: { id: "17" } };
  const answer = `Response: ${JSON.stringify({ data: [page, { id: "13", access_token: "EAAC" }, { id: "14" }] }, null, 2)}\n`;
  expect(readMetaPages(answer)).toEqual([
    { platform: "instagram", credentials: { pageId: "12", pageToken: "EAAB", igUserId: "17" } },
    { platform: "facebook", credentials: { pageId: "12", pageToken: "EAAB" } },
    { platform: "facebook", credentials: { pageId: "13", pageToken: "EAAC" } },
  ]);
  expect(readMetaPages(answer.slice(0, 60))).toEqual([]);
});

test("every channel gets a unique name", () => {
  const taken = ["Anna Horák", "Anna Horák (YouTube)"];
  expect(uniqueName("Anna Horák", "linkedin", taken)).toBe("Anna Horák (LinkedIn)");
  expect(taken).not.toContain(uniqueName("Anna Horák", "youtube", taken));
  expect(uniqueName(" ", "discord", taken)).toBe("Discord");
  const long = uniqueName("Žluťoučký kůň ".repeat(10), "instagram", []);
  expect(new TextEncoder().encode(long).length).toBeLessThanOrEqual(80);
});
