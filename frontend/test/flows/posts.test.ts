import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { connected, pageErrors, open, page, visit } from "./pages";

const go = (place: string) => visit(`promotion/${place}`);
const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).first().press("Enter");

test("a new user connects a channel, and an agent writes for it", async () => {
  const records: Record<string, any[]> = {
    ...connected(),
    settings: [{ id: "business-profile", name: "Horák Bakery" }],
  };
  await open(records);
  await go("posts");
  await press("Connect a channel");
  await page.getByRole("heading", { name: "Where should your posts go?" }).waitFor();
  await press("Connect Discord");
  await press("Done, next");
  const webhook = page.getByRole("textbox", { name: "Webhook URL" });
  await webhook.fill("https://discord.com/api/webhooks/1/wrong");
  await webhook.press("Enter");
  await page.getByText("The service did not accept this key.").waitFor();

  // A user who leaves in the middle returns to the same step, with the text that they have entered.
  await go("posts");
  await go("channels/discord");
  expect(await webhook.inputValue()).toBe("https://discord.com/api/webhooks/1/wrong");
  await webhook.fill("https://discord.com/api/webhooks/1/key");
  await webhook.press("Enter");
  await page.getByRole("heading", { name: "Is this you?" }).waitFor();
  expect(records.settings!.find(({ platform }) => platform === "discord").enabled).toBe(false);
  await press("Hire Mila");
  await press("Yes, connect");
  await page.getByText("Discord · Mila writes · you approve").waitFor();
  const channels = records.settings!.filter(({ kind }) => kind === "publish-channel");
  expect(channels).toMatchObject([{ name: "Horák Bakery", enabled: true, mode: "approve" }]);
  expect(records.agents![0].publishChannels).toEqual([channels[0].id]);
  expect(records.agents![0].projects).toEqual([records.projects![0].id]);

  await go("posts");
  await press("Ask Mila for posts");
  await page.getByRole("textbox", { name: "Write to Mila" }).waitFor();
  expect(await page.getByRole("textbox", { name: "Write to Mila" }).inputValue()).toContain("next week");

  // The user has revoked the key at the service.
  channels[0].credentials.webhook = "https://discord.com/api/webhooks/1/wrong";
  await go("channels");
  await press("More about Horák Bakery");
  await page.getByRole("menuitem", { name: "Test it" }).press("Enter");
  await page.getByText("Signed out").waitFor();
  await page.getByText(/Unauthorized/).waitFor();
  expect(await page.getByRole("button", { name: "Sign in again" }).count()).toBe(1);
  expect(pageErrors).toEqual([]);
});

test("a week of posts is approved: one is changed, one comes later, one was cut off, and the rest goes at once", async () => {
  const records = sample(5);
  await open(records);
  await go("posts");
  const post = (id: string) => records.posts!.find((one) => one.id === `post-${id}`);
  await page.getByRole("heading", { name: "4 posts are waiting for you" }).waitFor();

  const cutOff = page.getByRole("article").first();
  await cutOff.getByText(/closed while this was being sent/).waitFor();
  await cutOff.getByRole("button", { name: "It is there" }).press("Enter");
  await page.getByRole("heading", { name: "3 posts are waiting for you" }).waitFor();
  expect(post("oven").status).toBe("sent");

  // The focus continues where the answered card was.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  const dialog = page.getByRole("dialog", { name: "Change this post" });
  const text = dialog.getByRole("textbox", { name: "Text" });
  await text.fill("No");
  await dialog.getByRole("button", { name: "Cancel" }).press("Enter");
  await dialog.waitFor({ state: "detached" });
  await page.keyboard.press("Enter");
  expect(await text.inputValue()).toBe(post("rye").text);
  const picture = dialog.getByRole("button", { name: "Remove picture 1" });
  await picture.press("Enter");
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  await press("Undo");
  await dialog.waitFor();
  expect(await picture.count()).toBe(0);
  await dialog.getByRole("button", { name: "Cancel" }).press("Enter");
  await dialog.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Change", exact: true }).first().press("Enter");
  await text.fill("Žluťoučký čaj je tu. 🍵");
  await dialog.getByText("Žluťoučký čaj je tu. 🍵").first().waitFor();
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  await press("Undo");
  expect(await text.inputValue()).toBe("Žluťoučký čaj je tu. 🍵");
  const time = dialog.getByRole("textbox", { name: "Time" });
  await time.fill("24:00");
  await time.press("Enter");
  await dialog.getByText("Write a time such as 19:30.").waitFor();
  expect(await dialog.getByRole("button", { name: /^Save/ }).and(page.locator(":enabled")).count()).toBe(0);
  await time.fill("18.30 Uhr");
  await time.press("Enter");
  await page.getByRole("heading", { name: "2 posts are waiting for you" }).waitFor();
  expect(post("rye")).toMatchObject({ status: "approved", text: "Žluťoučký čaj je tu. 🍵" });
  expect(new Date(post("rye").at * 1000).toTimeString()).toMatch(/^18:30/);

  const { at } = post("shelf");
  await page.getByRole("article").first().locator("header button").press("Enter");
  await page.getByRole("menuitem", { name: "A week later" }).press("Enter");
  await expect.poll(() => post("shelf").exact).toBe(true);
  expect(Math.round((post("shelf").at - at) / 86_400)).toBe(7);

  await press("Approve all 2");
  await page.getByRole("heading", { name: "Nothing is waiting for you" }).waitFor();
  expect(post("long")).toMatchObject({ status: "approved", text: post("long").text });
  await press("Undo");
  await page.getByRole("heading", { name: "2 posts are waiting for you" }).waitFor();
  expect(pageErrors).toEqual([]);
});

test("a double click right after scrolling approves one post, not the one that takes its place", async () => {
  const records = sample(5);
  records.posts = records.posts!.filter(({ status, error }) => status === "draft" && !error);
  await open(records);
  await go("posts");
  const approve = page.getByRole("button", { name: "Approve", exact: true });
  await approve.first().waitFor();
  await expect.poll(() => page.locator("[data-unsettled]").count()).toBe(0);
  const approved = () => records.posts!.filter(({ status }) => status === "approved").length;
  const before = await approve.count();
  const clickFirst = async () => {
    const { x, y } = (await approve.first().boundingBox())!;
    await page.mouse.click(x + 5, y + 5);
  };
  await page.mouse.move(400, 400);
  await page.mouse.wheel(0, 1);
  await clickFirst();
  await expect.poll(() => approve.count()).toBe(before - 1);
  await clickFirst();
  await page.locator("[data-unsettled]").first().waitFor({ state: "detached" });
  expect(approved()).toBe(1);
  expect(pageErrors).toEqual([]);
});

test("one of two similar posts is withdrawn from its card", async () => {
  const records = sample(5);
  const [planned, waiting] = ["window", "shelf"].map((id) => records.posts!.find((one) => one.id === `post-${id}`)!);
  waiting.similarTo = [planned.id];
  await open(records);
  await go("posts");
  await page.getByRole("button", { name: "Approve all 2" }).waitFor();
  const card = page.getByRole("article").filter({ hasText: "“The window is ready for spring.”. Should both go out?" });
  await card.getByRole("link", { name: "Look at it" }).press("Enter");
  await press("Don't send it");
  await page.getByRole("button", { name: "Approve all 3" }).waitFor();
  expect(planned.status).toBe("rejected");
  expect(await card.count()).toBe(0);
  expect(pageErrors).toEqual([]);
});

test("changes to a post that was sent meanwhile are kept, and the user is told that they are too late", async () => {
  const records = sample(5);
  await open(records);
  await go("posts");
  await press("Change");
  const dialog = page.getByRole("dialog", { name: "Change this post" });
  const text = dialog.getByRole("textbox", { name: "Text" });
  await text.fill("Only until noon");
  for (const post of records.posts!) post.status = "sent";
  const detail = { event: "quarn:task-progress", payload: { status: "posts-updated" } };
  await page.evaluate((detail) => window.dispatchEvent(new CustomEvent("tavrel-event", { detail })), detail);
  await page.getByRole("heading", { name: "Nothing is waiting for you", includeHidden: true }).waitFor();
  await dialog.getByRole("button", { name: "Save" }).press("Enter");
  await dialog.getByText("This post is on its way or out already").waitFor();
  expect(await text.inputValue()).toBe("Only until noon");
  expect(pageErrors).toEqual([]);
});

test("a post that is too long says so, also beside a note on its time", async () => {
  const records = sample(5);
  const error = "This post was planned for tomorrow; check its time";
  Object.assign(
    records.posts!.find(({ id }) => id === "post-long")!,
    { text: "a".repeat(2100), error },
  );
  await open(records);
  await go("posts");
  const card = page.getByRole("article").filter({ hasText: "The agent planned this for “tomorrow”." });
  await card.getByText("Discord takes up to 2,000 characters. This one has 2,100.").waitFor();
  expect(await card.getByRole("button", { name: "Approve" }).isDisabled()).toBe(true);
  expect(pageErrors).toEqual([]);
});

test("a post that was refused because the sign-in has ended leads to signing in again", async () => {
  const records = sample(5);
  records.settings!.find(({ id }) => id === "publish-channel:facebook")!.signedOut = true;
  const refused = { status: "failed", error: "Facebook post failed (HTTP 400)" };
  Object.assign(
    records.posts!.find(({ id }) => id === "post-window")!,
    refused,
  );
  await open(records);
  await go("posts");
  const card = page.getByRole("article").filter({ hasText: "The network refused this" });
  await card.getByRole("link", { name: "It has to wait until you sign in again." }).press("Enter");
  await page.getByText("Signed out").waitFor();
  expect(pageErrors).toEqual([]);
});

test("posts without a channel and possibly published ones need a new decision, and a channel with a wrong account is signed out", async () => {
  const records = sample(5);
  const own = { kind: "publish-channel", mode: "approve", enabled: true, dailyLimit: 3, projectId: "shop" };
  const credentials = { apiKey: "app", apiSecret: "saved" };
  records.settings = records.settings!.filter(({ id }) => id !== "publish-channel:facebook");
  records.settings.push({ ...own, id: "publish-channel:x", platform: "x", name: "@cleo", credentials });
  const error = "Restored from backup. Check that it was not published already, then approve it again.";
  Object.assign(
    records.posts!.find(({ id }) => id === "post-long"),
    { mayBeOut: true, error },
  );
  await open(records);
  await go("posts");
  await page.getByText(/^This came back from a backup/).waitFor();
  expect(await page.getByRole("button", { name: /^Approve all/ }).count()).toBe(0);
  const planned = page.getByRole("article").filter({ hasText: "The window is ready for spring." });
  await planned.getByText("Its channel was removed.").waitFor();
  await planned.getByRole("button", { name: "No" }).press("Enter");
  await expect.poll(() => records.posts!.find(({ id }) => id === "post-window").status).toBe("rejected");

  await go("channels/x/publish-channel:x");
  await page.getByRole("textbox", { name: "Client ID" }).press("Enter");
  await press("No, another account");
  await go("channels");
  await page.getByText("Signed out").waitFor();
  await press("More about @cleo");
  expect(await page.getByRole("menuitem").allTextContents()).toEqual(["Settings", "Test it", "Remove"]);
  expect(pageErrors).toEqual([]);
});

test("a post for Reddit is published manually, and an agent fills an empty slot of the weekly plan", async () => {
  const records = sample(5);
  const reddit = { id: "publish-channel:reddit", platform: "reddit", name: "r/tea", credentials: { subreddit: "tea" } };
  records.settings!.push({ ...reddit, kind: "publish-channel", mode: "approve", enabled: true, dailyLimit: 3 });
  const post = { ...records.posts![0], id: "post-reddit", channelId: reddit.id, title: "Which water?", media: [] };
  records.posts!.push(post);
  const opened: string[] = [];
  await open(records, { open_web_link: ({ url }) => void opened.push(url) });
  await go("posts");
  await press("Open on Reddit");
  const address = page.getByRole("textbox", { name: "Its address, once it is there" });
  await address.fill("https://www.reddit.com/r/tea/comments/1/");
  expect(opened[0]).toMatch(/^https:\/\/www\.reddit\.com\/r\/tea\/submit\/\?type=TEXT&title=Which\+water%3F&text=/);
  await page
    .getByRole("article", { name: /Reddit/ })
    .getByRole("button", { name: "It is there" })
    .press("Enter");
  await expect.poll(() => post.status).toBe("sent");
  expect(post.url).toBe("https://www.reddit.com/r/tea/comments/1/");

  await press("Let Cleo write it");
  const message = page.getByRole("textbox", { name: "Write to Cleo" });
  await message.waitFor();
  expect(await message.inputValue()).toMatch(/Instagram, .* 21:30, photo, the best of the week/);
  expect(pageErrors).toEqual([]);
});
