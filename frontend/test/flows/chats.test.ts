import { expect, test } from "vitest";
import { chatCommands } from "../../dev/chats";
import { sample } from "../../dev/sample";
import { pageErrors, open, page, timeout, visit } from "./pages";

test("a rejected message is kept without creating an empty chat, and reported on other pages", async () => {
  let opened = 0;
  let refuse = () => {};
  let refusal = Promise.resolve();
  await open(sample(3), {
    create_run: async () => {
      opened++;
      await refusal;
      throw new Error("Check and connect this account before sending");
    },
  });
  await visit("chat/new/ada");
  const field = page.getByRole("textbox", { name: "Write to Ada" });
  await field.fill("Important words");
  await field.press("Enter");
  await page.getByRole("alert").getByText("not connected").waitFor();
  await field.press("Enter");
  await expect.poll(() => opened, { timeout }).toBe(2);
  await page.getByRole("alert").waitFor();
  expect(await field.inputValue()).toBe("Important words");
  const chats = page.getByRole("list", { name: "Chats" }).getByRole("listitem");
  expect(await chats.count()).toBe(4);

  await page.getByRole("radio", { name: "Ben" }).press(" ");
  const toBen = page.getByRole("textbox", { name: "Write to Ben" });
  await toBen.press("Enter");
  await expect.poll(() => opened, { timeout }).toBe(3);
  await expect.poll(() => chats.count(), { timeout }).toBe(4);

  refusal = new Promise((done) => (refuse = done));
  await toBen.press("Enter");
  await expect.poll(() => opened, { timeout }).toBe(4);
  await visit("plan");
  await toBen.waitFor({ state: "detached" });
  refuse();
  await page.getByText("not connected").waitFor();
  await visit("chat/new/ada");
  await toBen.waitFor();
  await visit("chat/chat-2");
  await expect.poll(() => chats.count(), { timeout }).toBe(3);
});

test("a draft keeps its agent, and can be sent after the agent and its account were deleted", async () => {
  const records = sample(3);
  records.accounts!.push({ ...records.accounts![0], id: "spare", alias: "Spare" });
  await open(records);
  await visit("chat/new/ben");
  const toBen = page.getByRole("textbox", { name: "Write to Ben" });
  await toBen.fill("Important words");
  await visit("plan");
  await page.reload();
  await visit("chat/new");
  await expect.poll(() => toBen.inputValue(), { timeout }).toBe("Important words");
  await page.getByRole("button", { name: /^Model/ }).press("Enter");
  await page.getByRole("option", { name: "Account default" }).last().click();
  await page.getByRole("button", { name: "Model Spare" }).waitFor();
  await visit("plan");
  records.accounts!.pop();
  records.agents = records.agents!.filter(({ id }) => id !== "ben");
  await page.reload();
  await visit("chat/new");
  await page.getByRole("radio", { name: "Just an answer", checked: true }).waitFor();
  await page.getByRole("textbox", { name: "Write what you need" }).press("Enter");
  await page.getByRole("article").getByText("Important words").waitFor();
});

test("sending a message doesn't take the user back from another page, and keeps the next draft", async () => {
  let arrive = () => {};
  const arrival = new Promise<void>((done) => (arrive = done));
  const sent: string[] = [];
  await open(sample(3), {
    create_run: async (request, workspace) => {
      sent.push(request.prompt);
      await arrival;
      return chatCommands.create_run!(request, workspace);
    },
  });
  const chat = () => visit("chat/chat-2");
  const field = page.getByRole("textbox", { name: /^Write to/ });
  await visit("chat/new/ben");
  await field.fill("Raise the price");
  await field.press("Enter");
  await page.getByRole("list", { name: "Chats" }).getByRole("listitem").nth(3).waitFor();
  await chat();
  await page.getByRole("heading", { name: "What needs doing?" }).waitFor({ state: "detached" });
  await field.fill("Cut the price");
  await field.press("Enter");
  await visit("plan");
  await field.waitFor({ state: "detached" });
  await chat();
  await field.fill("Cut the price of tins");
  await field.press("Enter");
  arrive();
  await expect.poll(() => field.inputValue()).toBe("of tins");
  expect(sent).toEqual(["Raise the price", "Cut the price"]);
  expect(await page.evaluate(() => location.hash)).toBe("#/chat/chat-2");
  expect(pageErrors).toEqual([]);
});

test("text that is typed while the first message is being sent moves to the new chat", async () => {
  let arrive = () => {};
  const arrival = new Promise<void>((done) => (arrive = done));
  await open(sample(3), {
    create_run: async (request, workspace) => {
      await arrival;
      return chatCommands.create_run!(request, workspace);
    },
  });
  await visit("chat/new/ben");
  const field = page.getByRole("textbox", { name: /^Write to|^Add something/ });
  await field.fill("Raise the price");
  await field.press("Enter");
  await page.keyboard.type(" of tins");
  arrive();
  await page.getByRole("list", { name: "Conversation" }).waitFor();
  await page.keyboard.type(" and cups");
  expect(await field.inputValue()).toBe("of tins and cups");
  await visit("chat/new/ben");
  await page.getByRole("heading", { name: "What needs doing?" }).waitFor();
  expect(await field.inputValue()).toBe("");
  expect(pageErrors).toEqual([]);
});

test("the next new chat keeps its own recipient while the previous message is being sent", async () => {
  let arrive = () => {};
  const arrival = new Promise<void>((done) => (arrive = done));
  const sent: string[] = [];
  await open(sample(3), {
    create_run: async (request, workspace) => {
      sent.push(`${request.agentId}: ${request.prompt}`);
      await arrival;
      return chatCommands.create_run!(request, workspace);
    },
  });
  const field = page.getByRole("textbox", { name: /^Write/ });
  await visit("chat/new");
  await page.getByRole("radio", { name: /^Ben/ }).check({ force: true });
  await field.fill("Raise the price");
  await field.press("Enter");
  await expect.poll(() => sent.length, { timeout }).toBe(1);
  await page.keyboard.press("Control+n");
  arrive();
  await expect.poll(() => field.inputValue(), { timeout }).toBe("");
  await page.getByRole("radio", { name: /^Ada/ }).check({ force: true });
  await field.fill("Read my letter");
  await field.press("Enter");
  await expect.poll(() => sent, { timeout }).toEqual(["ben: Raise the price", "ada: Read my letter"]);
  expect(pageErrors).toEqual([]);
});

test("an edited message is kept while the user scrolls and visits other pages", async () => {
  const records = sample(3);
  records.messages = Array.from({ length: 60 }, (_, at) => {
    const [role, text] = at % 2 ? ["assistant", "Because.\n\n".repeat(12)] : ["user", `Question ${at}`];
    return { id: `m${at}`, conversationId: "chat-2", role, text, timestamp: at + 1 };
  });
  await open(records);
  const chat = () => visit("chat/chat-2");
  await chat();
  const messageField = page.getByRole("textbox", { name: "Your message" });
  const last = page.getByRole("article").getByText("Question 58");
  await last.waitFor();
  await page.getByRole("button", { name: "Edit" }).last().press("Enter");
  await messageField.fill("");
  await messageField.fill("Another question");
  const field = page.getByRole("textbox", { name: /^Write to/ });
  const hasFocus = (field: Element) => field === document.activeElement;
  await field.fill("Go on");
  await field.press("Enter");
  await messageField.waitFor({ state: "detached" });
  await messageField.waitFor();
  expect(await field.evaluate(hasFocus)).toBe(true);
  await page.getByRole("article").last().hover();
  await page.mouse.wheel(0, -100_000);
  await messageField.waitFor({ state: "detached" });
  await visit("plan");
  await page.getByRole("heading", { name: "Tasks" }).waitFor();
  await chat();
  await messageField.waitFor();
  expect(await messageField.inputValue()).toBe("Another question");
  expect(await messageField.evaluate(hasFocus)).toBe(false);
  await page.getByRole("button", { name: "Cancel" }).press("Enter");
  await last.waitFor();
  await page.getByRole("button", { name: "Edit" }).last().press("Enter");
  await messageField.press("Enter");
  await messageField.waitFor({ state: "detached" });
  expect(await field.evaluate(hasFocus)).toBe(true);
  expect(pageErrors).toEqual([]);
});

const longChat = () =>
  Array.from({ length: 5000 }, (_, at): object => {
    const [role, text] = at % 2 ? ["assistant", `Because ${at}.`] : ["user", at ? `Question ${at}` : "Good morning"];
    return { id: `m${at}`, conversationId: "chat-2", role, text, timestamp: at + 1 };
  });

test("a long chat opens at its end, loads earlier messages while scrolling, and can be searched completely", async () => {
  const records = sample(3);
  records.messages = longChat();
  await open(records);
  await visit("chat/chat-2");
  const chat = page.getByRole("list", { name: "Conversation" });
  const shown = async () => Number(await chat.getByRole("listitem").first().getAttribute("aria-setsize"));
  await chat.getByText("Because 4999.").waitFor();
  expect(await shown()).toBeLessThan(600);

  await chat.evaluate((list) => list.parentElement!.scrollTo({ top: 0 }));
  await expect.poll(shown, { timeout }).toBeGreaterThan(2000);
  await chat.getByText("Because 4501.").waitFor();
  expect(await chat.getByText("Because 4501.").isVisible()).toBe(true);
  const toLatest = page.getByRole("button", { name: "Jump to latest" });
  await toLatest.waitFor();

  const field = page.getByRole("textbox", { name: /^Write to/ });
  await field.fill("And now?");
  await field.press("Enter");
  await chat.getByText("And now?").waitFor();
  await expect.poll(shown, { timeout }).toBeGreaterThan(2500);
  await toLatest.waitFor({ state: "detached" });

  // An approval below the chat closes, and the answer grows before the browser reports the new scroll position.
  await chat.evaluate(async (list) => {
    const scroller = list.parentElement!;
    const footer = list.closest("section")!.lastElementChild as HTMLElement;
    const settled = async () => {
      for (let frame = 0; frame < 5; ++frame) await new Promise(requestAnimationFrame);
    };
    footer.style.paddingTop = "300px";
    await settled();
    footer.style.paddingTop = "";
    scroller.getBoundingClientRect(); // applies the new height, which changes the scroll position
    (list.lastElementChild as HTMLElement).style.paddingBottom = "150px";
    scroller.dispatchEvent(new Event("scroll"));
    await settled();
  });
  expect(await toLatest.count()).toBe(0);

  await field.press("Control+f");
  await page.getByRole("searchbox", { name: "Search this chat" }).fill("good morning");
  await chat.getByText("Good morning").waitFor();
  expect(await shown()).toBeGreaterThan(5000);
  expect(pageErrors).toEqual([]);
});

test("a long chat with an edited early message shows the current branch from its beginning", async () => {
  const records = sample(3);
  const edited = {
    id: "anew",
    parentId: "m3",
    conversationId: "chat-2",
    role: "user",
    text: "Or else?",
    timestamp: 6000,
  };
  const since = Array.from({ length: 200 }, (_, at) => ({
    ...edited,
    id: `a${at}`,
    parentId: null,
    text: `And ${at}`,
  }));
  records.messages = [...longChat(), edited, ...since];
  await open(records);
  await visit("chat/chat-2");
  const chat = page.getByRole("list", { name: "Conversation" });
  await chat.getByText("And 199").waitFor();
  const goUp = () => chat.evaluate((list) => list.parentElement!.scrollTo({ top: 0 }));
  const begins = async () => (await goUp(), chat.getByText("Good morning").count());
  await expect.poll(begins, { timeout }).toBe(1);
  await chat.getByText("Or else?").waitFor();
  expect(await chat.getByText("Question 4").count()).toBe(0);
  expect(pageErrors).toEqual([]);
});

test("a chat opened from search results scrolls to the match, also if it is already open", async () => {
  const records = sample(3);
  records.messages = longChat();
  Object.assign(
    records.conversations!.find(({ id }) => id === "chat-2")!,
    { title: "Good morning", found: "Good morning" },
  );
  await open(records);
  await visit("chat/chat-2");
  const chat = page.getByRole("list", { name: "Conversation" });
  await chat.getByText("Because 4999.").waitFor();
  await page.getByRole("searchbox", { name: "Search chats" }).fill("good morning");
  await page.getByText("1 chat found").waitFor();
  await page.getByRole("list", { name: "Chats" }).getByRole("button").first().click();
  await chat.getByText("Good morning").waitFor();

  await visit("plan");
  await page.getByRole("list", { name: "Conversation" }).waitFor({ state: "detached" });
  await visit("chat/chat-2");
  await chat.getByText("Because 4999.").waitFor();
  await page.keyboard.press("Control+k");
  await page.getByRole("combobox", { name: "Search or do something" }).fill("good morning");
  await page.getByRole("option", { name: /^Good morning/ }).click();
  await chat.getByText("Good morning").waitFor();
  expect(pageErrors).toEqual([]);
});

test("one of 20,000 chats is found, renamed, archived, deleted and restored", async () => {
  await open(sample());
  await visit("chat");
  const chats = page.getByRole("list", { name: "Chats" });
  await chats
    .getByRole("button", { name: /Prices/ })
    .first()
    .focus();
  await page.keyboard.press("End");
  await chats.getByText("19998").waitFor();
  await page.keyboard.press("Control+Shift+F");
  await page.keyboard.type("vienna 19997");
  await chats.getByText("19998").waitFor({ state: "hidden" }); // the whole list had a row for 19997, too
  await chats.getByRole("button", { name: /^Trip.* 19997/ }).press("Enter");
  await page.getByRole("heading", { name: /^Trip.* 19997/ }).waitFor();
  await page.keyboard.press("F2");
  await page.keyboard.type("Weekend");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Weekend" }).waitFor();
  await page.getByRole("searchbox").fill("weekend");
  await chats.getByText("Weekend").waitFor();
  for (const [choice, said] of [
    ["Archive", "Chat archived"],
    ["Delete", "Chat deleted"],
  ] as const) {
    await chats.getByRole("button", { name: /^More/ }).press("Enter");
    await page.getByRole("menuitem", { name: choice }).press("Enter");
    await page.getByRole("status").getByText(said).waitFor();
    await page.getByText("No matching chats.").waitFor();
    await page.getByRole("status").getByRole("button", { name: "Undo" }).last().press("Enter");
    await chats.getByText("Weekend").waitFor();
  }
  expect(pageErrors).toEqual([]);
});

test("a chat that was deleted just before the window closes stays deleted, unless it has new messages", async () => {
  const records = sample(4);
  await open(records);
  const remove = async (chat: string) => {
    await visit(`chat/${chat}`);
    await page.locator("main header").getByRole("button", { name: /^More/ }).press("Enter");
    await page.getByRole("menuitem", { name: "Delete" }).press("Enter");
    await expect.poll(() => page.evaluate(() => location.hash)).toBe("#/chat");
  };
  await remove("chat-2");
  await visit("chat/chat-2");
  const field = page.getByRole("textbox", { name: /^Write to/ });
  await field.fill("One more question");
  await field.press("Enter");
  await page.getByRole("list", { name: "Chats" }).getByText("Why is the build slow").waitFor();
  await remove("chat-3");
  await visit("chat/chat-3");
  await page.locator("main footer textarea").fill("Half a thought");
  await visit("chat/chat-1");
  await page.getByRole("button", { name: "Edit" }).first().press("Enter");
  await page.getByRole("textbox", { name: "Your message" }).fill("Half a correction");
  await field.fill("Half a question");
  const drafts = () => page.evaluate(() => localStorage.getItem("quarn:chatDrafts"));
  await expect.poll(drafts, { timeout }).toContain("Half a question");
  await remove("chat-1");
  const chats = () => records.conversations!.map(({ id }) => id);
  expect(chats()).toContain("chat-1");
  // A window that closes doesn't wait for any answer.
  const kept = await page.evaluate(async () => {
    window.dispatchEvent(new Event("beforeunload"));
    await new Promise((done) => setTimeout(done));
    return localStorage.getItem("quarn:chatDrafts");
  });
  expect(kept).not.toMatch(/Half a (question|correction)/);
  await expect.poll(chats, { timeout }).not.toContain("chat-1");
  expect(chats()).toContain("chat-2");
  expect(chats()).toContain("chat-3");
  expect(await drafts()).toContain("Half a thought");
});

test("a deleted chat is not shown from the cache", async () => {
  const records = sample(3);
  await open(records);
  const look = (place: string) => page.evaluate((hash) => (location.hash = hash), place);
  await look("#/chat/chat-1");
  await page.getByRole("textbox", { name: /^Write to/ }).waitFor();
  await look("#/chat");
  records.conversations = records.conversations!.filter(({ id }) => id !== "chat-1");
  await look("#/chat/chat-1");
  await page.getByText("This chat is no longer here.").waitFor();
});

const avif =
  "AAAAHGZ0eXBhdmlmAAAAAGF2aWZtaWYxbWlhZgAAAOptZXRhAAAAAAAAACFoZGxyAAAAAAAAAABwaWN0AAAAAAAAAAAAAAAAAAAAAA5waXRtAAAAAAABAAAAImlsb2MAAAAAREAAAQABAAAAAAEOAAEAAAAAAAAAIAAAACNpaW5mAAAAAAABAAAAFWluZmUCAAAAAAEAAGF2MDEAAAAAamlwcnAAAABLaXBjbwAAABNjb2xybmNseAACAAIABoAAAAAMYXYxQ4EADAAAAAAUaXNwZQAAAAAAAAAoAAAAFAAAABBwaXhpAAAAAAMICAgAAAAXaXBtYQAAAAAAAAABAAEEgYIDhAAAAChtZGF0EgAKBhgVJ5sCEDIUGAAKKKKEALNXJYc7twCRlZ4EEYA=";

test("a photo from a phone is converted for the agent, or the user is told that it is sent as a file", async () => {
  const photos = ["/home/me/beach.avif", "/home/me/hills.heic"];
  const saved: string[] = [];
  await open(sample(3), {
    choose_files: () => photos.splice(0, 1),
    image_to_convert: ({ path }) => (path.endsWith("avif") ? avif : "AAAA"),
    save_pasted_image: ({ mediaType, data }) => {
      saved.push(mediaType, data.slice(0, 4));
      return "/home/me/pasted-00000000-0000-4000-8000-000000000000.jpg";
    },
  });
  await visit("chat/new/ada");
  const attach = async () => {
    await page.getByRole("button", { name: "Attach" }).press("Enter");
    await page.getByRole("menuitem", { name: "Files" }).press("Enter");
  };
  await attach();
  await page.getByText("Pasted picture", { exact: true }).waitFor();
  expect(saved).toEqual(["image/jpeg", "/9j/"]);
  await attach();
  await page.getByText("Agents only get hills.heic as a file").waitFor();
  expect(pageErrors).toEqual([]);
});

test("a search begins with its best results, however far the list was scrolled", async () => {
  await open(sample(5000));
  await visit("chat");
  const chats = page.getByRole("list", { name: "Chats" });
  await chats.getByRole("button").first().press("End");
  await chats.locator('[aria-posinset="4900"]').waitFor();
  await page.getByRole("searchbox").fill("vienna");
  await chats.locator('[aria-posinset="1"]').getByText("Trip to Vienna").waitFor();
  expect(pageErrors).toEqual([]);
});

test("search results are updated while older chats are being indexed", async () => {
  await open(sample(3));
  const none = { total: 0, items: [], related: [], indexing: true, indexFailed: false };
  let isRead = false;
  await page.route("**/bridge/call", (route) =>
    isRead || !route.request().postData()?.includes("landlord")
      ? route.continue()
      : route.fulfill({ json: { result: none } }),
  );
  await visit("chat");
  await page.getByRole("searchbox").fill("landlord");
  await page.getByText("Older chats are still being read").waitFor();
  isRead = true;
  await page.getByRole("list", { name: "Chats" }).getByText("A letter to the landlord").waitFor();
});

test("the palette finds people, chats and help, and what can be done with the open chat; long chats are searched", async () => {
  await open(sample(30));
  await visit("chat");
  await page.getByRole("list", { name: "Chats" }).waitFor();
  const find = async (words: string, option: RegExp) => {
    await page.keyboard.press("Control+k");
    await page.keyboard.type(words);
    await page.getByRole("option", { name: option }).first().click();
  };
  await find("landlord", /landlord/);
  await page.getByRole("heading", { name: /landlord/ }).waitFor();
  await find("archive", /^Archive/);
  await page.getByRole("status").getByText("Chat archived").waitFor();
  await find("ada", /^Ada/);
  await page.getByRole("textbox", { name: "Write to Ada" }).waitFor();
  await find("ada", /^Ada.*Agent$/);
  await page.getByRole("heading", { name: "Ada" }).waitFor();
  await find("subscription", /Help$/);
  await page.getByRole("button", { name: "All topics" }).waitFor();
  // Enter is pressed before anything is found.
  await page.keyboard.press("Control+k");
  await page.keyboard.type("landlord");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: /landlord/ }).waitFor();

  await visit("chat/chat-0");
  await page.getByRole("textbox", { name: /^Write to/ }).waitFor();
  await page.keyboard.press("Control+f");
  await page.keyboard.type("signature");
  await page.getByRole("search").getByText("1 / ").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("searchbox", { name: "Search this chat" }).waitFor({ state: "detached" });
  expect(pageErrors).toEqual([]);
});

test("a missing attachment is reported immediately, and the message is not sent", async () => {
  let isThere = false;
  await open(sample(3), {
    inspect_attachments: ({ paths }) =>
      paths.map(() => ({ kind: "file", ...(isThere ? { bytes: 9 } : { error: "The file no longer exists" }) })),
  });
  await visit("chat/new");
  const field = page.getByRole("textbox", { name: "Write what you need" });
  await field.fill("What is in it?");
  await page.evaluate(() => {
    const detail = { event: "tavrel:drag-drop", payload: { paths: ["/home/me/offer.txt"] } };
    window.dispatchEvent(new CustomEvent("tavrel-event", { detail }));
  });
  const problem = page.getByText("offer.txt: The file is no longer there.");
  await problem.waitFor();
  isThere = true;
  await field.press("Enter");
  await problem.waitFor({ state: "detached" });
  expect(await field.inputValue()).toBe("What is in it?");
  await field.press("Enter");
  await page.getByRole("article").getByText("What is in it?").waitFor();
  expect(pageErrors).toEqual([]);
});

test("a saved request template is available in every message field until it is removed", async () => {
  await open(sample(3));
  const templates = () => page.getByRole("button", { name: "Request templates" }).press("Enter");
  const choose = (name: string) => page.getByRole("menuitem", { name }).press("Enter");
  const reception = page.getByRole("textbox", { name: "Your question" });
  await reception.waitFor();
  await templates();
  await choose("Write the first template");
  await expect.poll(() => reception.evaluate((field) => field === document.activeElement)).toBe(true);
  await reception.fill("Write an offer for two");
  await templates();
  await choose("Save this text as a template");
  await page.getByText("Saved.").waitFor();
  await visit("chat/new/ada");
  await templates();
  await choose("Write an offer for two");
  const field = page.getByRole("textbox", { name: "Write to Ada" });
  await expect.poll(() => field.inputValue()).toBe("Write an offer for two");
  await templates();
  await choose("Remove this template");
  await page.getByText("Template removed").waitFor();
  await templates();
  expect(await page.getByRole("menuitem").count()).toBe(1);
  expect(pageErrors).toEqual([]);
});

test("a popover whose button was removed still closes with Escape, and a failed summary shows the reason", async () => {
  let problem: string | null = null;
  await open(sample(3), {
    context_action: async (request, workspace) => {
      if (request.action === "summarize") problem = "You've hit your limit";
      return Object.assign(chatCommands.context_action!(request, workspace) as object, { problem });
    },
  });
  await visit("chat/chat-2");
  const opener = page.getByRole("button", { name: "What the agent remembers" });
  await opener.press("Enter");
  await page.getByRole("button", { name: "Summarise now" }).press("Enter");
  const writing = page.getByText("The summary is being written…");
  await writing.waitFor();
  await expect.poll(() => page.evaluate(() => document.activeElement?.matches("[popover]"))).toBe(true);
  await page.keyboard.press("Escape");
  await writing.waitFor({ state: "detached" });
  await opener.press("Enter");
  await page.getByRole("alert").getByText("hit your limit").waitFor();
});
