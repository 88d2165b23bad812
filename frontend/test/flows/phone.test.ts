import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { type Page, devices } from "playwright-core";
import { expect } from "vitest";
import "./relay";
import { answer, answers, home, visit, page, timeout, scriptAgent, press, programTest, workspace } from "./program";

/** Sets a free port for phones, since another program on this computer may use the default one. */
async function useFreePort() {
  const server = createServer().listen(0);
  const { port } = server.address() as AddressInfo;
  await new Promise((closed) => server.close(closed));
  const body = JSON.stringify({ command: "mobile_action", args: { action: "enable", payload: { on: false, port } } });
  const headers = { "Content-Type": "application/json" };
  await page.evaluate((request) => fetch("/bridge/call", request), { method: "POST", headers, body });
}

/** Reads the code in the window as a phone's camera does. */
async function scan(): Promise<string> {
  const picture = join(home, "code.png");
  writeFileSync(picture, await page.getByRole("img", { name: "Code to scan" }).screenshot());
  return execFileSync("zbarimg", ["--quiet", "--raw", picture], { encoding: "utf8", stdio: "pipe" }).trim();
}

async function openPhonePage(): Promise<Page> {
  const context = await page
    .context()
    .browser()!
    .newContext({ ...devices["Pixel 7"], locale: "en-GB" });
  const phone = await context.newPage();
  phone.setDefaultTimeout(timeout);
  return phone;
}

programTest("an agent's question is answered from a phone on another network, and its run continues", async () => {
  await press("Connect Claude");
  await useFreePort();
  await visit("connections/phone");
  await press("Connect a phone");
  const phone = await openPhonePage();
  const pageErrors: string[] = [];
  phone.on("pageerror", ({ message }) => pageErrors.push(message));
  const tap = (name: string) => phone.getByRole("button", { name, exact: true }).tap();
  await phone.goto(await scan());
  await tap("Connect this phone");
  await page.getByText("Android is connected").waitFor();

  await tap("New agent");
  await phone.getByRole("textbox", { name: "Name" }).fill("Ben");
  await tap("Create the agent");
  const field = phone.getByRole("textbox", { name: "Write to Ben" });
  await field.fill("Write an offer for two");
  await phone
    .locator("input[type=file]")
    .setInputFiles({ name: "shelf.txt", mimeType: "text/plain", buffer: Buffer.from("Tea and cups") });
  // A phone can discard the page while the user takes a photo. The reload simulates that.
  await phone.getByText("shelf.txt").waitFor();
  await phone.getByRole("progressbar").waitFor({ state: "detached" });
  await phone.reload();
  await phone.getByText("shelf.txt").waitFor();
  scriptAgent("read", "write offer.txt Two teas for one", answers);
  await tap("Send");
  const said = phone.getByRole("article").getByText(answer);
  await said.waitFor();
  await phone.getByText("shelf.txt").waitFor();
  const left = execFileSync("find", [home, "-path", "*/attachments/mobile/*", "-type", "f"], { encoding: "utf8" });
  expect(left).toBe(""); // a second upload would be left there

  const [ben] = (await workspace("bootstrap", {})).agents;
  await workspace("save", { kind: "agents", value: { ...ben, autoApprove: false } });
  scriptAgent("read", "sleep 60");
  await field.fill("Count the cups");
  await tap("Send");
  await phone.getByRole("group", { name: "May Ben start this?" }).getByText("Count the cups").waitFor();
  // A phone in landscape orientation has room for the question and for the agents.
  const upright = phone.viewportSize()!;
  await phone.setViewportSize({ width: 840, height: 340 });
  await tap("Back");
  await phone.getByRole("button", { name: /^Ben / }).tap();
  await tap("Let it start");
  await phone.setViewportSize(upright);
  // The work of an agent can also be seen and stopped in its row.
  await tap("Back");
  await tap("What Ben is doing");
  await tap("Stop: Count the cups");
  await phone.getByText("Nothing is being done now.").waitFor();
  await phone.keyboard.press("Escape");
  await phone.getByRole("button", { name: /^Ben Count the cups/ }).tap();
  await phone.getByRole("main").getByText("You stopped this answer.").waitFor();

  // While the computer doesn't answer, sent messages wait, the chat stays visible, and the field is empty again. A
  // message that is taken back is not sent.
  const letIn = page.getByRole("switch", { name: "Let these phones in" });
  await letIn.press("Space");
  await field.fill("Order 20 boxes");
  await tap("Send");
  await phone.getByText("Waiting for your computer").waitFor();
  expect(await said.isVisible()).toBe(true);
  await tap("Take it back");
  await expect.poll(() => field.inputValue()).toBe("Order 20 boxes");
  await field.fill("And one for three");
  await tap("Send");
  expect(await field.inputValue()).toBe("");
  await phone.reload();
  await phone.getByText("And one for three").waitFor();
  await letIn.press("Space");
  await phone.getByRole("group", { name: "May Ben start this?" }).getByText("And one for three").waitFor();
  const { tasks } = await workspace("bootstrap", {});
  expect(JSON.stringify(tasks)).not.toContain("20 boxes");
  // The stopped answer is still in the chat.
  await phone.getByRole("article").getByText("You stopped this answer.").waitFor();

  await press("Remove");
  await phone.getByText("This phone was removed.").waitFor();

  await press("Connect a phone");
  await phone.goto(await scan());
  await tap("Connect this phone");
  await phone.getByRole("navigation").waitFor();

  // After a phone has slept, its connection may be dead without any sign. Requests are then repeated on another one.
  await fetch(new URL("/trial/forget", phone.url()), { method: "POST" });
  await press("Remove");
  await phone.getByText("This phone was removed.").waitFor();
  expect(pageErrors).toEqual([]);
});
