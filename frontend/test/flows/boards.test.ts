import { expect, test } from "vitest";
import { boards } from "../../dev/boards";
import { sample } from "../../dev/sample";
import { pageErrors, open, page, timeout, visit } from "./pages";

const show = (place: string) => visit(`projects/boards${place}`);
const card = (name: string | RegExp) => page.getByRole("list", { name: "Cards" }).getByRole("button", { name });

/** Simulates dropping data on the center of an element. */
const drop = (selector: string, data: Record<string, string>) =>
  page.evaluate(
    ([selector, data]) => {
      const { left, top, width, height } = document.querySelector(selector)!.getBoundingClientRect();
      const dataTransfer = new DataTransfer();
      for (const [type, text] of Object.entries(data)) dataTransfer.setData(type, text);
      const place = { clientX: left + width / 2, clientY: top + height / 2 };
      document
        .elementFromPoint(place.clientX, place.clientY)!
        .dispatchEvent(new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer, ...place }));
    },
    [selector, data] as const,
  );

test("pictures, links and texts are dropped on a board, and failed ones show the reason", async () => {
  await open(sample(5));
  await show("");
  await page.getByRole("button", { name: "New board" }).press("Enter");
  await page.getByRole("textbox", { name: "What is it about?" }).fill("Kitchen");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Drop something here" }).waitFor();
  await drop("section[aria-label=Kitchen]", {
    "text/html": '<img src="https://lakes.example/lake.jpg" alt="A lake">',
    "text/plain": "https://lakes.example/lake.jpg",
  });
  await card("A lake").waitFor();
  await drop("section[aria-label=Kitchen]", {
    "text/uri-list": "https://joinery.example/oak",
    "text/html": '<a href="https://joinery.example/oak">An oak table</a>',
    "text/plain": "https://joinery.example/oak",
  });
  await card("A page of joinery.example").waitFor();
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "Nothing shiny");
    document.body.dispatchEvent(new ClipboardEvent("paste", { bubbles: true, cancelable: true, clipboardData }));
  });
  await card("Nothing shiny").waitFor();

  const detail = {
    event: "tavrel:drag-drop",
    payload: { paths: ["/home/me/letter.txt", "/home/me/hills.heic"], x: 400, y: 400 },
  };
  await page.evaluate((detail) => window.dispatchEvent(new CustomEvent("tavrel-event", { detail })), detail);
  await page.getByText("Boards take JPEG, PNG, WebP and GIF pictures.").waitFor();
  await page.getByRole("button", { name: "Remove", exact: true }).last().press("Enter");
  await page.getByText("This isn't a picture that Tavrel can show.").waitFor();
  await page.getByRole("button", { name: "Remove", exact: true }).press("Enter");
  await page.getByText("3 cards").waitFor();

  await page.getByRole("button", { name: "Add" }).press("Enter");
  await page.getByRole("menuitem", { name: "Find free photos" }).press("Enter");
  await page.getByRole("searchbox").fill("wild flowers");
  await page.getByRole("checkbox", { name: "wild flowers, Marek Bureš" }).press(" ");
  await page.getByRole("button", { name: "Add 1 photo" }).press("Enter");
  await card("wild flowers").press("Enter");
  await page.getByRole("link", { name: "Photo: Marek Bureš, CC BY 4.0" }).waitFor();
  await page.keyboard.press("Escape");

  await show("");
  await page.getByRole("link", { name: /^Garden/ }).waitFor();
  await drop("a[href$=garden]", { "text/plain": "Plums" });
  await page.getByText("19 cards · Tea shop").waitFor();
  expect(pageErrors).toEqual([]);
});

test("cards are moved by keyboard, and a removed one is deleted only when undo has expired", async () => {
  const records = { ...sample(5), boards: boards() };
  const garden = records.boards[0];
  const titles = () => garden.cards.map(({ title }: { title?: string }) => title);
  await open(records);
  await show("/vision-board:garden");
  const word = card("Unhurried");
  await word.press("Alt+ArrowLeft");
  await expect.poll(() => titles().indexOf("Unhurried"), { timeout }).toBe(1);
  expect(await word.evaluate((button) => button === document.activeElement)).toBe(true);
  await page.getByRole("button", { name: "Place cards freely" }).press("Enter");
  await page.getByRole("button", { name: "Place cards freely", pressed: true }).waitFor();
  await word.press("Alt+ArrowDown");
  await expect.poll(() => garden.cards.every(({ y }: { y?: number }) => y !== undefined), { timeout }).toBe(true);

  const remove = async () => {
    await word.press("Enter");
    await page.getByRole("dialog").getByRole("button", { name: "Remove" }).press("Enter");
    await word.waitFor({ state: "detached" });
  };
  await remove();
  await page.getByRole("button", { name: "Undo" }).press("Enter");
  await word.press("Delete");
  await word.waitFor({ state: "detached" });
  expect(titles()).toContain("Unhurried");
  await page.getByRole("status").getByRole("button", { name: "Close" }).press("Enter");
  await expect.poll(titles, { timeout }).not.toContain("Unhurried");
  expect(pageErrors).toEqual([]);
});

test("changes to a card are saved when the user opens another one or closes it", async () => {
  const records = { ...sample(5), boards: boards() };
  await open(records);
  await show("/vision-board:garden");
  await card("Unhurried").press("Enter");
  const title = page.getByRole("dialog").getByRole("textbox").first();
  await title.fill("Slowly");
  await page.getByRole("button", { name: "Previous card" }).press("Enter");
  await expect.poll(() => title.inputValue()).toBe("Forget-me-nots along the path");
  await title.fill("Flowers all the way");
  await page.keyboard.press("Escape");
  await card("Slowly").waitFor();
  await card("Flowers all the way").waitFor();

  // The text of a discarded new card doesn't appear in the next one.
  for (const text of ["Ask Eva", "Buy seeds"]) {
    await page.getByRole("button", { name: "Add", exact: true }).press("Enter");
    await page.getByRole("menuitem", { name: "Note" }).press("Enter");
    expect(await title.inputValue()).toBe("");
    await title.fill(text);
    await page.keyboard.press("Escape");
    await page.getByRole("dialog").waitFor({ state: "detached" });
  }
  await page.getByRole("button", { name: "Undo" }).last().press("Enter");
  expect(await title.inputValue()).toBe("Buy seeds");
  expect(pageErrors).toEqual([]);
});

test("a board that was arranged on a large screen is readable on a small one", async () => {
  const garden = boards()[0]!;
  const note = Array.from({ length: 40 }, () => "tulips").join(" ");
  garden.cards = Array.from({ length: 24 }, (_, at) => ({ id: `${at}`, kind: "note", title: `Note ${at}`, note }));
  await open({ ...sample(5), boards: [garden] });
  const small = page.viewportSize()!;
  await page.setViewportSize({ width: 2560, height: 1300 });
  await show("/vision-board:garden");
  await page.getByRole("button", { name: "Place cards freely" }).press("Enter");
  await page.getByRole("button", { name: "Place cards freely", pressed: true }).waitFor();
  await card(/^Note 23/).press("Alt+ArrowDown");
  const isPlaced = ({ y }: { y?: number }) => y !== undefined;
  await expect.poll(() => garden.cards.every(isPlaced), { timeout }).toBe(true);
  const hidden = () =>
    page.getByRole("list", { name: "Cards" }).evaluate((list) => {
      const all = [...list.children].map((one) => one.getBoundingClientRect());
      const covers = (one: DOMRect, other: DOMRect) =>
        one !== other &&
        one.left < other.right - 2 &&
        other.left < one.right - 2 &&
        one.top < other.bottom - 2 &&
        other.top < one.bottom - 2;
      return all.filter((one) => all.some((other) => covers(one, other))).length;
    });
  for (const width of [1500, small.width]) {
    await page.setViewportSize({ width, height: small.height });
    await expect.poll(hidden, { timeout }).toBe(0);
  }
});

test("a card is dropped in the right place even if others are added meanwhile, and a restored one returns to its position", async () => {
  const records = { ...sample(5), boards: boards() };
  const garden = records.boards[0];
  await open(records);
  await show("/vision-board:garden");
  const middleOf = async ({ id }: { id: string }) => {
    const { x, y, width, height } = (await page.locator(`[data-id="${id}"]`).boundingBox())!;
    return [x + width / 2, y + height / 2] as const;
  };
  const [first, , , carried] = garden.cards;
  await card("Unhurried").waitFor();
  const [from, to] = [await middleOf(carried), await middleOf(first)];
  await page.mouse.move(...from);
  await page.mouse.down();
  await page.mouse.move(...to, { steps: 5 });
  for (const title of ["One more", "Two more"]) {
    garden.cards.push({ id: title, kind: "note", title });
    const detail = { event: "quarn:vision-changed", payload: {} };
    await page.evaluate((detail) => window.dispatchEvent(new CustomEvent("tavrel-event", { detail })), detail);
    await card(title).waitFor();
  }
  await page.mouse.up();
  await expect.poll(() => garden.cards[0], { timeout }).toBe(carried);

  // A drag can leave the list with its first movement, fast or at the edge. The card must not follow the pointer after
  // the drop.
  const [x, y] = await middleOf(carried);
  const { y: top } = (await page.getByRole("list", { name: "Cards" }).boundingBox())!;
  for (const [from, to] of [
    [y, 0],
    [top + 2, top - 1],
  ] as const) {
    await page.mouse.move(x, from);
    await page.mouse.down();
    await page.mouse.move(x, to);
    await page.mouse.up();
    await page.mouse.move(x, y);
    await page.mouse.move(x + 20, y);
    expect(await page.locator("[data-carried]").count()).toBe(0);
  }

  const placeOf = (name: string) => garden.cards.findIndex(({ title }: { title?: string }) => title === name);
  const place = placeOf("Unhurried");
  await card("Unhurried").press("Delete");
  await card("Unhurried").waitFor({ state: "detached" });
  await card("Two more").press("Alt+ArrowUp");
  await expect.poll(() => placeOf("Two more"), { timeout }).toBeLessThan(garden.cards.length - 1);
  await page.getByRole("button", { name: "Undo" }).press("Enter");
  await card("Unhurried").waitFor();
  expect(placeOf("Unhurried")).toBe(place);

  await card("One more").press("Delete");
  await page.getByRole("button", { name: "More", exact: true }).press("Enter");
  await page.getByRole("menuitem", { name: "Remove the board" }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).press("Enter");
  await page.getByRole("heading", { name: "Boards", exact: true }).waitFor();
  await page.getByRole("status").getByRole("button", { name: "Close" }).press("Enter");
  await page.getByRole("status").getByRole("listitem").waitFor({ state: "detached" });
  expect(pageErrors).toEqual([]);
});

test("a picture that an agent has added by its address is downloaded only after the user has seen the address", async () => {
  const records = { ...sample(5), boards: boards() };
  const url = `https://photos.example/bench.jpg?from=${"abc".repeat(60)}`;
  records.boards[0].cards.unshift({ id: "a1", kind: "link", title: "A bench in the sun", url, unloaded: true });
  await open(records);
  await show("/vision-board:garden");
  await card("A bench in the sun").waitFor();
  await page.getByText(url, { exact: true }).waitFor();
  await page.getByRole("button", { name: "Load the picture" }).press("Enter");
  await page.getByText(url, { exact: true }).waitFor({ state: "detached" });
  await card(/Picture/)
    .first()
    .waitFor();
  expect(pageErrors).toEqual([]);
});

test("the Reception shows a card of the day from a board, with a link to it", async () => {
  await open(sample(5));
  await show("/vision-board:garden");
  await page.getByRole("button", { name: "More", exact: true }).press("Enter");
  await page.getByRole("menuitem", { name: "Name and style" }).press("Enter");
  await page.getByRole("switch", { name: "One card a day in the Reception" }).press(" ");
  await page.getByRole("button", { name: "Save" }).press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await visit("reception");
  await page.getByRole("button", { name: "Forget-me-nots along the path" }).press("Enter");
  await page.getByRole("heading", { name: "Garden behind the shop" }).waitFor();
  expect(pageErrors).toEqual([]);
});
