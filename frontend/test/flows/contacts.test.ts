import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { connected, pageErrors, open, page, visit } from "./pages";

const contacts = () => visit("contacts");

test("a contact is found by parts of the name, and a message about it to an agent is prepared", async () => {
  await open(sample(10));
  await contacts();
  await page.getByRole("searchbox", { name: "Search contacts" }).fill("novo pe");
  await page.getByRole("heading", { name: "Petr Novotný" }).waitFor();
  await page.getByRole("textbox", { name: "How you address them" }).fill("Hi Pete");
  await page.getByRole("textbox", { name: "Labels" }).fill("customer; hotel,");
  await page.getByRole("button", { name: "Save", exact: true }).press("Enter");
  await page.getByRole("button", { name: "Write with an agent" }).press("Enter");
  const message = page.getByRole("textbox", { name: /^Write to / });
  await expect.poll(() => message.inputValue()).toBe("Write to Petr Novotný (Hotel Slavia): ");
  await page.keyboard.type("the tea is late");
  expect(await message.inputValue()).toBe("Write to Petr Novotný (Hotel Slavia): the tea is late");

  await contacts();
  await page.getByRole("button", { name: /^Petr Novotný/ }).press("Enter");
  expect(await page.getByRole("textbox", { name: "Labels" }).inputValue()).toBe("customer, hotel");
  await page.getByRole("button", { name: "More for Petr Novotný" }).press("Enter");
  await page.getByRole("menuitem", { name: "Remove" }).press("Enter");
  await page.getByRole("button", { name: /^Petr Novotný/ }).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Undo" }).press("Enter");
  await page.getByRole("button", { name: /^Petr Novotný/ }).waitFor();
  expect(pageErrors).toEqual([]);
});

test("an address book is imported, and an error explains what to do", async () => {
  let isLarge = true;
  const refuse = () => {
    throw new Error("The file is too large (at most 5 MB)");
  };
  const { contactCommands } = await import("../../dev/contacts");
  await open(connected(), {
    contacts_action: (args, workspace) => (isLarge ? refuse() : contactCommands.contacts_action(args, workspace)),
  });
  await contacts();
  const importButton = page.getByRole("button", { name: "Import an address book" });
  await importButton.press("Enter");
  await page.getByText("save the contacts without them").waitFor();
  isLarge = false;
  await importButton.press("Enter");
  await page.getByText("2 contacts added").waitFor();
  await page.getByRole("button", { name: /^Sophie Lambert/ }).waitFor();
  expect(pageErrors).toEqual([]);
});

test("the business profile keeps unsaved changes during visits to other pages", async () => {
  const records = { ...connected(), settings: [{ id: "business-profile", hours: "9 to 5", tone: 7 }] };
  await open(records);
  const business = () => visit("contacts/business");
  await business();
  await page.getByRole("textbox", { name: "Opening hours and holidays" }).waitFor();
  await page.getByRole("radio", { name: /^Formally/ }).press(" ");
  await page.getByRole("button", { name: "Add something else" }).press("Enter");
  await page.getByRole("menuitem", { name: "Tone" }).press("Enter");
  await page.keyboard.type("Friendly");
  await contacts();
  await page.getByRole("heading", { name: "Who do you write to?" }).waitFor();
  await business();
  expect(await page.getByRole("textbox", { name: "Tone" }).inputValue()).toBe("Friendly");
  await page.getByRole("button", { name: "Save", exact: true }).press("Enter");
  await expect.poll(() => page.getByRole("button", { name: "Save", exact: true }).isDisabled()).toBe(true);
  expect(records.settings[0]).toEqual({
    id: "business-profile",
    hours: "9 to 5",
    tone: "Friendly",
    formality: "formal",
  });
  expect(pageErrors).toEqual([]);
});

test("a lasting notification doesn't cover the button below it", async () => {
  const refuse = () => {
    throw new Error("The file is too large (at most 5 MB)");
  };
  await open(sample(3), { contacts_action: refuse });
  await contacts();
  await page.getByRole("button", { name: "Import and save" }).press("Enter");
  await page.getByRole("menuitem", { name: "Save all as a table" }).press("Enter");
  const notice = page.getByRole("status").getByText("save the contacts without them");
  await notice.waitFor();
  await page.evaluate(() => {
    const row = document.querySelector("main")!.appendChild(document.createElement("button"));
    row.textContent = "At the foot";
    row.style.cssText = "position: fixed; left: 0; right: 0; bottom: 10px; height: 80px";
  });
  await page.getByRole("button", { name: "At the foot" }).click({ position: { x: 150, y: 40 } });
  expect(await notice.isVisible()).toBe(true);
  await page.evaluate(() => void (location.hash = "#/reception"));
  await notice.waitFor({ state: "detached" });
  expect(pageErrors).toEqual([]);
});
