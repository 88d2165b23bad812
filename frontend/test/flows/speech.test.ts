import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { pageErrors, open, page, timeout, visit } from "./pages";

/** Simulates a microphone, since the browser of the tests has none. `speak` turns its sound on and off. */
const microphone = () => {
  let volume: GainNode;
  const openMicrophone = async () => {
    const context = new AudioContext();
    const voice = context.createOscillator();
    const out = context.createMediaStreamDestination();
    volume = context.createGain();
    volume.gain.value = 0;
    voice.connect(volume).connect(out);
    voice.start();
    await context.resume();
    return out.stream;
  };
  Object.defineProperty(navigator, "mediaDevices", { value: { getUserMedia: openMicrophone } });
  Object.assign(window, { speak: (loud: boolean) => (volume.gain.value = loud ? 0.5 : 0) });
};
const speak = (loud: boolean) => page.evaluate(`speak(${loud})`);

test("dictation shows a draft at a pause, and sends the final transcription", async () => {
  const asked: string[] = [];
  await open(sample(3), {
    create_run: ({ prompt }) => {
      asked.push(prompt);
      throw new Error("Enough");
    },
  });
  await page.evaluate(microphone);
  await visit("chat/new/ada");
  const field = page.getByRole("textbox", { name: "Write to Ada" });
  await field.fill("Hello.");
  await page.getByRole("button", { name: "Speak" }).click();
  await page.getByText("547 MB").waitFor();
  await page.getByRole("button", { name: "Download" }).click();
  await page.getByRole("progressbar").waitFor();
  await page.getByRole("progressbar").waitFor({ state: "detached" });

  await page.getByRole("button", { name: "Speak" }).click();
  await page.getByText("Speak now").waitFor();
  await speak(true);
  await page.getByText("Speak now").waitFor({ state: "detached" });
  await speak(false);
  await expect.poll(() => field.inputValue(), { timeout }).toBe("Hello. Please write to better");
  await field.press("Enter");
  await expect.poll(() => asked, { timeout }).toEqual(["Hello. Please write to Petr that his order is on its way."]);

  // Text that the user has corrected meanwhile is not replaced.
  await page.getByRole("alert").waitFor();
  await field.fill("");
  await page.getByRole("button", { name: "Speak" }).click();
  await page.getByText("Speak now").waitFor();
  await speak(true);
  await page.getByText("Speak now").waitFor({ state: "detached" });
  await speak(false);
  await expect.poll(() => field.inputValue(), { timeout }).toBe("Please write to better");
  await field.fill("Please write to Petra");
  await field.press("Escape");
  await page.getByRole("button", { name: "Speak" }).waitFor();
  expect(await field.inputValue()).toBe("Please write to Petra");

  await page.getByRole("button", { name: "Speak" }).click();
  await page.getByText("Speak now").waitFor();
  await page.getByRole("button", { name: "Stop speaking" }).click();
  await page.getByText("I heard nothing.").waitFor();

  // The last dictated text is kept if the user opens another page.
  await field.fill("");
  await page.getByRole("button", { name: "Speak" }).click();
  await page.getByText("Speak now").waitFor();
  await speak(true);
  await page.getByText("Speak now").waitFor({ state: "detached" });
  await visit("plan");
  await field.waitFor({ state: "detached" });
  await visit("chat/new/ada");
  await expect.poll(() => field.inputValue(), { timeout }).toBe("Please write to Petr that his order is on its way.");
  expect(pageErrors).toEqual([]);
});

test("without a microphone, the text is kept and the reason is shown", async () => {
  await open(sample(3), { speech_action: () => ({ ready: true, downloading: false, received: 0, total: 1 }) });
  await visit("chat/new/ada");
  await page.getByRole("textbox", { name: "Write to Ada" }).fill("Hello.");
  await page.getByRole("button", { name: "Speak" }).click();
  await page.getByRole("alert").waitFor();
  expect(await page.getByRole("textbox", { name: "Write to Ada" }).inputValue()).toBe("Hello.");
});

test("a recording is transcribed into a text file while the user continues to write", async () => {
  await open(sample(3), { choose_files: () => ["/home/me/Meeting.m4a"] });
  await visit("chat/new/ada");
  await page.getByRole("button", { name: "Attach" }).click();
  await page.getByRole("menuitem", { name: "Files" }).click();
  await page.getByRole("button", { name: "Turn it into text" }).click();
  await page.evaluate(() => dispatchEvent(new Event("tavrel-closing", { cancelable: true })));
  await page.getByRole("dialog").getByRole("button", { name: "Stay" }).click();
  await page.getByText(/\d of 58 minutes turned into text, about/).waitFor();
  await page.getByRole("textbox", { name: "Write to Ada" }).fill("Who promised what?");
  await page.getByText("Meeting – transcript.txt", { exact: true }).waitFor();
  expect(await page.getByRole("button", { name: "Turn it into text" }).count()).toBe(0);
  expect(pageErrors).toEqual([]);
});

test("locking the window stops dictation", async () => {
  let locked = false;
  await open(sample(3), {
    app_lock: ({ action }) => {
      if (action !== "status") locked = action === "lock";
      return { enabled: true, idleMinutes: 0, locked, available: "available" };
    },
    speech_action: () => ({ ready: true, downloading: false, received: 1, total: 1 }),
  });
  await page.evaluate(microphone);
  await visit("chat/new/ada");
  await page.getByRole("button", { name: "Speak" }).click();
  await page.getByText("Speak now").waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("lock now");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Unlock" }).click();
  await page.getByRole("button", { name: "Speak" }).waitFor();
  expect(pageErrors).toEqual([]);
});
