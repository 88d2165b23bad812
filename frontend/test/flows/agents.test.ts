import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { faults, open, page } from "./pages";

const lastAnswer = () => page.getByRole("article", { name: /^Answer/ }).last();

test("an agent asks before it starts and before it acts, and its changes can be taken back, by keyboard alone", async () => {
  await open(sample(3));
  await page.evaluate(() => (location.hash = "#/chat/new/ben"));
  await page.getByRole("textbox", { name: "Write to Ben" }).waitFor();
  await page.keyboard.type("Change the tax to 21 %");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Let it start" }).press("Enter");
  await page.getByText("npm test -- prices").waitFor();
  await page.getByRole("button", { name: "Allow once" }).press("Enter");
  await page.getByRole("button", { name: "Look at them" }).press("Enter");
  await page.getByText("const tax = 0.21;").waitFor();
  expect(await lastAnswer().getByRole("table").first().innerText()).toContain("January");
  await page.getByRole("button", { name: "Undo" }).press("Enter");
  await page.getByText("The folder is back to what it was before.").waitFor();
  expect(await page.getByRole("list", { name: "Chats" }).innerText()).toContain("Change the tax to 21 %");
  expect(faults).toEqual([]);
});

test("what is written while an agent works reaches it, and a stopped answer keeps what had come", async () => {
  await open(sample(3));
  await page.evaluate(() => (location.hash = "#/chat/new/cleo"));
  const field = page.getByRole("textbox", { name: /Cleo/ });
  await field.fill("A long answer, please");
  await field.press("Enter");
  await lastAnswer().getByText("Three steps").first().waitFor();
  await field.fill("In Czech");
  await field.press("Enter");
  await page.getByText("added while the agent worked").waitFor();
  await page.getByRole("button", { name: "Stop" }).last().click();
  await page.getByText("You stopped this answer.").waitFor();
  expect(await lastAnswer().innerText()).toContain("Three steps");
  await page.getByRole("button", { name: "Go on" }).click();
  await page.getByText("Go on where you stopped.").waitFor();
  expect(faults).toEqual([]);
});

test("the window asks before it stops an agent at work, and closes without a word when nobody works", async () => {
  await open(sample(3));
  const mayClose = () => page.evaluate(() => window.dispatchEvent(new Event("tavrel-closing", { cancelable: true })));
  await page.evaluate(() => (location.hash = "#/chat/new/cleo"));
  const field = page.getByRole("textbox", { name: /Cleo/ });
  await field.waitFor();
  expect(await mayClose()).toBe(true);
  await field.fill("A long answer, please");
  await field.press("Enter");
  await lastAnswer().getByText("Three steps").first().waitFor();
  expect(await mayClose()).toBe(false);
  await page.getByRole("dialog").getByRole("button", { name: "Stay" }).press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Stop" }).last().click();
  await page.getByText("You stopped this answer.").waitFor();
  expect(await mayClose()).toBe(true);
  expect(faults).toEqual([]);
});
