import type { Workspace } from "./standInBackEnd";

type Answer = (args: any, workspace: Workspace) => unknown;

// Skills and tool servers of a user who has worked with Claude Code and Codex for a while.
const home = "/home/me";
const skill = (name: string, description: string, folder: string) => ({ name, description, folder });
const brand = skill("brand", "Colours and tone of the company", `${home}/.agents/skills/brand`);
const text =
  "---\nname: brand\ndescription: Colours and tone of the company\n---\n# Brand\n\nGreen and orange, calm words.\n";

export const skillActions: Record<string, Answer> = {
  builtInSkills: () =>
    ["code-review", "bug-fix", "meeting-notes"].map((name) => ({
      name,
      description: "How this is done well.",
      text: `---\nname: ${name}\n---\n# ${name}\n\nFirst look, then act.\n`,
    })),
  offeredPlugins: () => [{ name: "pdf", description: "Reads and fills in PDF files", installs: 4200 }],
  ownServers: () => [{ name: "memory", from: "codex", command: "npx", args: ["-y", "server-memory"], env: null }],
};

export const skillCommands: Record<string, Answer> = {
  local_catalog: () => ({
    claude: { folder: `${home}/.claude`, plugins: [], skills: [brand] },
    codex: { folder: `${home}/.codex`, connectors: ["memory"], skills: [] },
    agents: { folder: `${home}/.agents`, skills: [brand] },
  }),
  inspect_environment: () => ({ items: [] }),
  personal_plugins: () => ["pdf@claude-plugins-official"],
  environment_action: ({ action, payload: { path } }) =>
    action === "preview-native"
      ? { name: "brand", digest: "2", files: [], reasons: [], canApply: true, blockedFiles: [] }
      : { name: "brand", kind: "skill", path, digest: "1", content: text, requirements: [] },
  mcp_test: () => ({
    ok: true,
    server: { name: "memory" },
    tools: [{ name: "remember", description: "Keeps a fact" }],
  }),
  local_tools_action: () => ({
    wingetAvailable: false,
    tools: [
      { id: "node", name: "Node.js LTS", url: "https://nodejs.org", path: "/usr/bin/node" },
      { id: "git", name: "Git", url: "https://git-scm.com", path: null },
    ],
  }),
  project_card_action: ({ action }) =>
    action === "get"
      ? {
          card: { about: "A shop for bicycles", decisions: "", now: "", brand: "" },
          proposals: [
            { id: "project-card-proposal:1", section: "now", text: "The new shop opens in May", agentName: "Ada" },
          ],
        }
      : {},
};
