import { expect, test } from "vitest";
import { stepsOfCurrentAttempt, describeStep } from "./agentSteps";

test("steps before a wait or an account switch are omitted", () => {
  const step = (kind: string) => ({ kind, text: kind, at: 0 });
  expect(stepsOfCurrentAttempt([step("say"), step("wait")])).toEqual([step("wait")]);
  expect(stepsOfCurrentAttempt([step("wait"), step("switch"), step("say")])).toEqual([step("say")]);
});

test.each([
  ["terminal", "npm test", "Runs the command npm test"],
  ["terminal", "/bin/bash -lc 'echo \"a\" > b'", 'Runs the command echo "a" > b'],
  ["terminal", "/bin/bash -lc 'cat long…", "Runs the command cat long…"],
  ["terminal", "/usr/bin/zsh -lc ls", "Runs the command ls"],
  ["file", "Edit /home/me/shop/src/prices.ts", "Edits …/src/prices.ts"],
  ["file", "add notes.md", "Writes notes.md"],
  ["read", "Grep total", "Looks for total"],
  ["read", "/home/me/a.txt", "Reads /home/me/a.txt"],
  ["web", "Search: train times", "Searches the web for train times"],
  ["browser", "navigate_page https://example.com", "Opens a page "],
  ["browser", "fill_form", "Fills in the form "],
  ["browser", "evaluate_script", "Works on the page "],
  ["tool", "TodoWrite", "Updates the plan "],
  ["tool", "mcp__tavrel_history · search_history", "Looks through earlier chats "],
  ["tool", "tavrel_folder · read_file", "Looks through your files "],
  ["tool", "tavrel_mail · list_mail", "Looks through your mail "],
  ["tool", "mcp_tavrel_mail_save_draft", "Writes a draft "],
  ["tool", "tavrel_agents · update_todo", "Works on the task list "],
  ["tool", "mcp_tavrel_history_search_history", "Looks through earlier chats "],
  ["tool", "mcp__user_shop · list_open_orders", " shop · list open orders"],
  ["background", "npm run dev", "Waits for this to finish: npm run dev"],
  ["retry", "The connection broke", " The service isn't responding. Attempt 1 of 1."],
  ["something new", "says itself", " says itself"],
])("a step of kind %s, “%s”, is described as “%s”", (kind, text, words) => {
  const { action, subject } = describeStep({ kind, text, at: 0 });
  expect(`${action} ${subject}`).toBe(words);
});
