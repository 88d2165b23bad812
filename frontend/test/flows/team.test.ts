import { visit, page, scriptAgent, press, programTest } from "./program";

const says = (text: string) =>
  [
    { type: "assistant", message: { content: [{ type: "text", text }] } },
    { type: "result", subtype: "success", result: text },
  ].map((line) => `print ${JSON.stringify(line)}`);

programTest(
  "a team is selected, started, observed and stopped, and its answer is in the chat",
  async () => {
    await press("Connect Claude");
    await page.getByRole("textbox", { name: "Your question" }).waitFor();
    for (const name of ["Ada", "Ben"]) {
      await visit("agents/new");
      await page.getByRole("textbox", { name: "Name" }).fill(name);
      await press("Create the agent");
      await page.getByRole("button", { name: "New chat" }).first().waitFor();
    }
    await visit("chat/new");
    await page.getByRole("radio", { name: /^Ben/ }).press("Space");
    const field = page.getByRole("textbox", { name: /Ben/ });
    const ask = async (text: string) => {
      await press("With a team");
      await page.getByRole("checkbox", { name: "Ada" }).press("Space");
      await field.fill(text);
    };

    await ask("Plan two beds");
    scriptAgent("read", ...says(JSON.stringify({ alone: true, answer: "Roses and tulips" })));
    await field.press("Enter");
    await press("Start the team");
    await page.getByText("The team has finished").waitFor();
    await page.getByRole("article", { name: "Answer from Ben" }).getByText("Roses and tulips").waitFor();
    await page.getByRole("button", { name: /The team has finished/ }).press("Enter");
    const team = page.getByRole("region", { name: "The team's work" });
    await team.getByRole("button", { name: /Ben.*Plan/ }).press("Enter");
    await page.getByRole("button", { name: "Everything about this step" }).waitFor();

    scriptAgent("read", "sleep 1000");
    await ask("Plant them");
    await field.press("Enter");
    await press("Start the team");
    await press("Stop the team");
    await page.getByText("You stopped the team").waitFor();
  },
  300_000,
);
