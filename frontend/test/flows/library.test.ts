import { expect, test } from "vitest";
import { mediaCommands } from "../../dev/media";
import { sample } from "../../dev/sample";
import { connected, pageErrors, open, page, visit } from "./pages";

const library = () => visit("promotion/library");
const drop = (...paths: string[]) =>
  page.evaluate(
    (paths) =>
      window.dispatchEvent(
        new CustomEvent("tavrel-event", { detail: { event: "tavrel:drag-drop", payload: { paths } } }),
      ),
    paths,
  );
const mayClose = () => page.evaluate(() => window.dispatchEvent(new Event("tavrel-closing", { cancelable: true })));

test("a video is made of two clips and a photo, also while the user visits another page", async () => {
  await open(sample(10));
  await library();
  for (const name of ["baking.mp4", "dough.jpg", "street.mp4"])
    await page.getByRole("checkbox", { name: `Select ${name}` }).press(" ");
  await page.getByRole("button", { name: "One video" }).press("Enter");
  await page.getByText("2 clips, 1 photo · 22 seconds").waitFor();
  // Moves the last piece to the front.
  await page.getByRole("button", { name: "3, street.mp4" }).press("Alt+ArrowLeft");
  await page.getByRole("button", { name: "2, street.mp4" }).press("Alt+ArrowLeft");
  await page.getByRole("textbox", { name: "Title" }).fill("Every Wednesday 🥖");
  await page.getByText("emoji").waitFor();
  expect(await page.getByRole("button", { name: "Make the video" }).isDisabled()).toBe(true);
  await page.getByRole("textbox", { name: "Title" }).fill("Every Wednesday");
  await page.getByRole("button", { name: "Make the video" }).press("Enter");
  await page.getByRole("progressbar").waitFor();
  await expect.poll(mayClose).toBe(false);
  await page.getByRole("dialog", { name: "Something is still being made" }).waitFor();
  await page.getByRole("button", { name: "Stay" }).press("Enter");
  await page.getByRole("button", { name: "All photos and videos" }).press("Enter");
  await page.getByRole("button", { name: "New video" }).press("Enter");
  await page.getByRole("button", { name: "Save a copy" }).waitFor();
  expect(await page.getByRole("textbox", { name: "Title" }).inputValue()).toBe("Every Wednesday");
  await page.getByRole("button", { name: "Square" }).press("Enter");
  await page.getByRole("button", { name: "Make 2 videos" }).press("Enter");
  await page.getByRole("button", { name: "Stop" }).press("Enter");
  await page.getByRole("button", { name: "1, street.mp4" }).waitFor();
  await expect.poll(mayClose).toBe(true);
  expect(pageErrors).toEqual([]);
});

test("removing a made video keeps its source", async () => {
  await open(sample(10));
  await library();
  await page.getByRole("button", { name: /^Video, baking.mp4/ }).press("Enter");
  await page.getByRole("button", { name: "Make the video" }).press("Enter");
  await page.getByRole("button", { name: "Save a copy" }).waitFor();
  await page.getByRole("main").getByRole("button", { name: "More", exact: true }).press("Enter");
  await page.getByRole("menuitem", { name: "Remove" }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).press("Enter");
  await page.getByRole("button", { name: "Make the video" }).waitFor();
  await page.getByRole("button", { name: "All photos and videos" }).press("Enter");
  await page.getByRole("button", { name: /^Video, baking.mp4/ }).waitFor();
  expect(pageErrors).toEqual([]);
});

test("adding files continues while the user visits another page", async () => {
  let arrive = () => {};
  const arrival = new Promise<void>((done) => (arrive = done));
  await open(sample(10), {
    promotion_media_action: async (given, workspace) => {
      if (given.payload.paths?.[0] === "/home/me/late.jpg") await arrival;
      return mediaCommands.promotion_media_action(given, workspace);
    },
  });
  await library();
  await page.getByRole("button", { name: "Photo, rye.jpg" }).waitFor();
  await drop("/home/me/first.jpg", "/home/me/late.jpg", "/home/me/list.txt");
  await page.getByText("Adding 2 of 3…").waitFor();
  await visit("help");
  await page.getByText("Adding 2 of 3…").waitFor({ state: "detached" });
  await library();
  await page.getByText("Adding 2 of 3…").waitFor();
  arrive();
  await page.getByRole("button", { name: "Photo, late.jpg" }).waitFor();
  await page.getByText(/^list\.txt: /).waitFor();
  expect(pageErrors).toEqual([]);
});

test("a range of files or all files are selected", async () => {
  await open(sample(10));
  await library();
  const boxes = page.getByRole("checkbox");
  await boxes.nth(4).press(" ");
  await boxes.nth(1).click({ modifiers: ["Shift"] });
  await page.getByText("4 selected").waitFor();
  const all = await boxes.count();
  await page.getByRole("button", { name: `All ${all}` }).press("Enter");
  await page.getByText(`${all} selected`).waitFor();
  expect(pageErrors).toEqual([]);
});

test("files that a post uses are kept when removed with others", async () => {
  await open(sample(10));
  await library();
  for (const name of ["rye.jpg", "rolls.jpg"]) await page.getByRole("checkbox", { name: `Select ${name}` }).press(" ");
  await page.getByRole("button", { name: "Remove" }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).press("Enter");
  await page.getByText(/^rye\.jpg: .*post/).waitFor();
  await page.getByRole("button", { name: "Photo, rolls.jpg" }).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Photo, rye.jpg" }).waitFor();
  expect(pageErrors).toEqual([]);
});

test("the first files create a project, and a rejected file doesn't stop the others", async () => {
  const records: Record<string, any[]> = {
    ...connected(),
    settings: [{ id: "business-profile", name: "Horák Bakery" }],
  };
  await open(records);
  await library();
  await page.getByRole("heading", { name: "Drop photos and videos here" }).waitFor();
  await drop("/home/me/rye.heic", "/home/me/rolls.jpg", "/home/me/oven.mp4");
  await page.getByText(/rye\.heic: .*Most Compatible/).waitFor();
  await page.getByRole("button", { name: "Video, oven.mp4" }).waitFor();
  await page.getByRole("button", { name: "Video, oven.mp4" }).press("Enter");
  await page.getByText("9 of 9 seconds").waitFor();
  const handle = (await page.getByRole("slider", { name: "Ends at" }).boundingBox())!;
  await page.mouse.move(handle.x + 5, handle.y + 20);
  await page.mouse.down();
  await page.mouse.move(handle.x - 95, handle.y + 20);
  await page.mouse.up();
  await page.getByText(/^[567] of 9 seconds/).waitFor();
  await page.getByRole("button", { name: "All photos and videos" }).press("Enter");
  await page.getByRole("button", { name: "Photo, rolls.jpg" }).waitFor();
  await page.getByRole("button", { name: "Add", exact: true }).press("Enter");
  await page.getByRole("menuitem", { name: "From this computer…" }).press("Enter");
  await expect.poll(() => page.getByRole("button", { name: "Photo, rolls.jpg" }).count()).toBe(2);
  expect(records.projects!.map(({ name }) => name)).toEqual(["Horák Bakery"]);

  for (const copy of await page.getByRole("checkbox", { name: "Select rolls.jpg" }).all()) await copy.press(" ");
  await page.getByRole("button", { name: "Remove" }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).press("Enter");
  await expect.poll(() => page.getByRole("button", { name: "Photo, rolls.jpg" }).count()).toBe(0);
  expect(pageErrors).toEqual([]);
});

test("photos are added from a cloud folder, and an agent writes a post with them", async () => {
  const records = sample(5);
  await open(records);
  await library();
  const press = (name: string) => page.getByRole("button", { name, exact: true }).press("Enter");
  await press("Add");
  await page.getByRole("menuitem", { name: /Connect a folder/ }).press("Enter");
  await press("Connect Dropbox");
  for (let step = 1; step < 4; step++) await press("Done, next");
  await page.getByRole("textbox", { name: "App key" }).fill("app");
  await page.getByRole("textbox", { name: "App secret" }).fill("secret");
  await press("Connect");
  await page.getByText("Anna Horák").waitFor();
  await press("Yes, choose a folder");
  await press("Bread");
  await press("Use “Bread”");

  await press("Add");
  await page.getByRole("menuitem", { name: /Bread/ }).press("Enter");
  await page.getByRole("dialog").getByRole("checkbox", { name: /rolls/ }).press(" ");
  await press("Add 1 file");
  const copies = page.getByRole("checkbox", { name: "Select rolls.jpg" });
  await expect.poll(() => copies.count()).toBe(2);
  await copies.first().press(" ");
  await press("Ask Cleo for a post");
  // Two files have this name, so the message says which one is meant.
  const message = page.getByRole("textbox", { name: "Write to Cleo" });
  await message.waitFor();
  expect(await message.inputValue()).toContain("rolls.jpg (cloud-rolls.jpg)");
  expect(pageErrors).toEqual([]);
});

test("requesting a post without a channel opens the page for connecting one", async () => {
  const records = sample(5);
  records.settings = records.settings!.filter(({ kind }) => kind !== "publish-channel");
  await open(records);
  await library();
  await page.getByRole("checkbox").first().press(" ");
  await page.getByRole("button", { name: "Ask Cleo for a post" }).press("Enter");
  await page.getByRole("heading", { name: "Where should your posts go?" }).waitFor();
  expect(pageErrors).toEqual([]);
});
