import { automaticRuns, automation } from "./automation.ts";
import { boards } from "./boards.ts";
import { calendars } from "./connections.ts";
import { contacts } from "./contacts.ts";
import { mailbox } from "./mail.ts";
import { jobs, media } from "./media.ts";
import { posts, promotionSettings } from "./posts.ts";

/** A workspace that has been used for a while, for looking at the pages and for their tests. */

const now = Math.floor(Date.now() / 1000);

const subjects = [
  "Prices for the spring catalogue",
  "A letter to the landlord about the heating",
  "Why is the build slow on the second machine?",
  "Summary of the meeting with the school",
  "Invoice template with two tax rates",
  "Trip to Vienna with four people and one rainy day",
  "Translate the product descriptions into German and Czech, and keep the measures as they are",
  "Names for the new tea",
];

/** Long on purpose: users explain a lot, and tables and code are wider than any window. */
const longTexts: Record<string, string> = {
  [subjects[1]!]: `${subjects[1]}, which has been cold on every second day since the beginning of November, although we have written to him twice and called three times. Mention the rent that we could hold back, stay friendly, and name https://www.housing.example/tenants/rights/heating/what-to-do-when-it-stays-cold-for-weeks?region=south`,
};

const question = "What should I look at first?";
const reply = `Start with **the dates**: two of them have passed.

- The offer from March is no longer valid.
- The new one needs your signature.

> Ask for a confirmation in writing.

\`\`\`ts
export const priceOf = (tea: Tea, { tax = 0.21, discount = 0, currency = "CZK" }: Options = {}) => Math.round(tea.price * (1 + tax) * (1 - discount) * rates[currency]) / rates[currency]; // whole crowns
\`\`\`

| Tea | Harvest | Price per 100 g | With the new tax | Last year | Where it comes from | What customers say about it |
| --- | --- | --- | --- | --- | --- | --- |
| Longjing | April | 240 Kč | 268 Kč | 231 Kč | Hangzhou, Zhejiang | Fresh, and gone by the end of June every year |`;

const conversation = (index: number) => ({
  id: `chat-${index}`,
  title: `${subjects[index % subjects.length]}${index < subjects.length ? "" : ` ${index}`}`,
  accountId: "claude",
  provider: "anthropic",
  agentId: ["ada", "ben", ""][index % 3],
  timestamp: now - index * 5400,
  type: index === 3 ? "imported" : "native",
  ...(index === 3 && { currentNode: "f" }),
  organization: {
    projectId: index % 4 ? "" : "shop",
    title: "",
    pinned: index === 2 || index === 5,
    archived: index % 50 === 49,
    tags: index % 7 ? [] : ["tax", "2026"],
  },
});

/** An account has reached its limit in the middle of an answer. */
const attempts = [
  {
    said: "I have read both offers. The first one",
    next: { kind: "switch", text: "", at: now, from: { alias: "Claude" }, to: { alias: "ChatGPT" }, reason: "limit" },
  },
];

const messages = (conversationId: string, count: number) =>
  Array.from({ length: count }, (_, index) => ({
    id: `${conversationId}-${index}`,
    conversationId,
    role: index % 2 ? "assistant" : "user",
    text:
      index % 2
        ? `${reply}\n\n${"And so on, in more detail. ".repeat((index * 7) % 40)}`
        : `${question} (${index / 2 + 1})`,
    timestamp: now - (count - index) * 600,
    metadata: index === 5 ? { attempts } : {},
  }));

/** An imported chat in which one question was asked in two versions. */
const imported = () => {
  const node = (sourceId: string, parentId: string | null, role: string, text: string) => ({
    id: `imported-${sourceId}`,
    conversationId: "chat-3",
    sourceId,
    parentId,
    role,
    text,
    timestamp: now - 90_000,
    metadata: {},
  });
  return [
    node("a", null, "user", "Which tea goes with cheese?"),
    node("b", "a", "assistant", "A dark oolong, if the cheese is old."),
    node("c", "a", "assistant", "A green one, if it is young."),
    node("d", "b", "user", "And with blue cheese?"),
    node("e", "b", "user", "And with goat's cheese?"),
    node("f", "e", "assistant", "White tea."),
  ];
};

/**
 * Returns a sample run. Most are finished, the first one waits for approval, and the second one has its changes in a
 * copy.
 */
const run = (index: number) => ({
  id: `run-${index}`,
  conversationId: `chat-${index % 8}`,
  accountId: "claude",
  agentId: ["ada", "ben", "cleo"][index % 3],
  projectId: index % 4 ? null : "shop",
  model: "sonnet",
  prompt: longTexts[subjects[(index * 3) % subjects.length]!] ?? subjects[(index * 3) % subjects.length],
  executionMode: index % 3 ? "work" : "chat",
  workingFolderCanonical: "/home/me/shop",
  status: index === 0 ? "waiting-approval" : ["completed", "completed", "completed", "failed", "cancelled"][index % 5],
  ...(index === 0 && { requestMessages: [{ role: "user", content: subjects[0] }] }),
  ...(index % 5 === 3 && { error: "The service sent no answer" }),
  createdAt: now - index * 4000 - 400,
  finishedAt: index === 0 ? null : now - index * 4000 - (index % 7) * 40,
  output: index % 5 < 3 && index > 0 ? reply : "",
  usage: { inputTokens: 5200, outputTokens: 640, actualModel: "sonnet" },
  activity: [
    { kind: "read", text: "/home/me/shop/src/prices.ts", at: now },
    {
      kind: "terminal",
      text: "npm test -- prices",
      at: now,
      call: "t1",
      printed:
        "✓ prices.test.ts (12 tests)     84ms\n✓ taxes.test.ts (3 tests)        11ms\n\nTest files  2 passed\n     Tests  15 passed",
    },
  ],
  ...(index % 5 === 1 && {
    changes: [{ status: "M", path: "src/prices.ts" }],
    checks: { command: "npm test", ok: false, code: 1, output: "✖ prices are rounded\n3 tests failed\n", seconds: 4 },
    diff: "diff --git a/src/prices.ts b/src/prices.ts\n@@ -1 +1 @@\n-const tax = 0.2;\n+const tax = 0.21;\n",
    hasDiff: true,
    checkpoint: "before",
    isolated: index === 1,
    pendingMerge: index === 1,
  }),
});

const day = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 10);

const todo = (title: string, more: object) => ({
  id: `todo-${title}`,
  title,
  note: "",
  due: "",
  owner: "user",
  projectId: "",
  status: "open",
  result: "",
  createdAt: now - 90_000,
  createdBy: "user",
  updatedAt: now - 90_000,
  updatedBy: "user",
  ...more,
});

const todos = [
  todo("Sign the new offer", { due: day(-1), note: "It waits in the inbox since Monday." }),
  todo("Taste the spring harvest", { due: day(1), projectId: "shop" }),
  todo("Ask the printer for a sample on thick paper", { due: day(5) }),
  todo("Find a better name for the white tea", {}),
  todo("Compare three parcel services", { owner: "cleo", status: "doing", due: day(2) }),
  todo("Check the tax rates of the catalogue", { owner: "ben" }),
  todo("Collect what customers say about the tins", { owner: "", createdBy: "ada" }),
  todo("Photos of the tins", { owner: "cleo", status: "done", result: "Twelve, in the shop's folder", doneAt: now }),
];

const launch = (date: string, more: string) =>
  `# Goal\n\nThe spring teas are on sale on ${date}.\n\n## Phases\n\n- [x] Choose six teas\n- [ ] Photos and labels${more}\n- [ ] Letter to the regulars`;

const plans = [
  {
    id: "agent-plan:ada:1",
    agentId: "ada",
    title: "Launch of the spring teas",
    text: launch("4 April", "\n- [ ] Prices with the new tax"),
    updatedAt: now - 4000,
    updatedBy: "agent",
    versions: [{ text: launch("28 March", ""), at: now - 90_000, by: "user" }],
  },
  {
    id: "agent-plan:ada:2",
    agentId: "ada",
    title: "Audit of the shop's texts",
    text: "- Home page\n- Delivery",
    updatedAt: now - 400_000,
    updatedBy: "agent",
    versions: [],
  },
];

/** Runs in which Ada has asked her colleagues, saved notes and made proposals. */
const delegatedRuns = [
  {
    ...run(1),
    id: "together",
    conversationId: "chat-0",
    agentId: "ada",
    status: "completed",
    prompt: "Ask Ben and Cleo what is missing for the launch.",
    changes: undefined,
    pendingMerge: false,
    createdAt: now - 900,
    finishedAt: now - 800,
    output: "I have asked both. Meanwhile the plan has the new date.",
    askedAgents: [
      {
        taskId: "asked-ben",
        conversationId: "chat-1",
        agentId: "ben",
        agentName: "Ben",
        message: "Which tax rates does the catalogue need from April on?",
      },
      {
        taskId: "asked-cleo",
        conversationId: "chat-4",
        agentId: "cleo",
        agentName: "Cleo",
        message: "Are the photos of the tins ready?",
      },
    ],
    plansUpdated: ["Launch of the spring teas"],
    savedNotes: ["The printer needs files as PDF/X-4.", "Labels are 60 × 40 mm."],
    todosUpdated: ["Prices with the new tax"],
    cardProposals: ["project-card-proposal:1"],
    scheduleProposals: ["schedule-proposal:1"],
  },
  {
    ...run(1),
    id: "asked-ben",
    conversationId: "chat-1",
    agentId: "ben",
    status: "completed",
    changes: undefined,
    pendingMerge: false,
    createdAt: now - 790,
    finishedAt: now - 700,
    prompt: "Agent Ada writes:\n\nWhich tax rates does the catalogue need from April on?",
    askedBy: { runId: "together", agentId: "ada", conversationId: "chat-0", agentName: "Ada" },
    output: "21 % for tins, 12 % for tea.",
  },
  {
    ...run(0),
    id: "asked-cleo",
    conversationId: "chat-4",
    agentId: "cleo",
    createdAt: now - 790,
    prompt: "Agent Ada writes:\n\nAre the photos of the tins ready?",
    askedBy: { runId: "together", agentId: "ada", conversationId: "chat-0", agentName: "Ada" },
  },
  {
    ...run(1),
    id: "answer",
    conversationId: "chat-0",
    agentId: "ada",
    status: "completed",
    changes: undefined,
    pendingMerge: false,
    createdAt: now - 690,
    finishedAt: now - 600,
    prompt: "Agent Ben answered:\n\n21 % for tins, 12 % for tea.",
    answeredBy: { runId: "asked-ben", agentId: "ben", conversationId: "chat-1", agentName: "Ben" },
    output: "Ben has the rates: **21 % for tins, 12 % for tea**. The prices are on the list.",
  },
];

const proposals = [
  {
    id: "schedule-proposal:1",
    kind: "schedule-proposal",
    status: "pending",
    agentId: "ada",
    name: "Prices of the rival",
    prompt: "Tell me when one of their green teas gets cheaper than ours.",
    watch: true,
    days: [1, 2, 3, 4, 5],
    time: "08:00",
    until: "18:00",
    everyMinutes: 120,
    watchUrls: ["https://tea.example/green"],
    endAt: now + 30 * 86_400,
  },
  {
    id: "skill-proposal:1",
    agentId: "ada",
    agentName: "Ada",
    runId: "answer",
    name: "Prices with two tax rates",
    description: "When prices of tins and tea are worked out.",
    instructions: "1. Tins: 21 %\n2. Tea: 12 %\n3. Round to whole crowns.",
    status: "pending",
  },
  {
    id: "project-card-proposal:1",
    kind: "project-card-proposal",
    agentName: "Ada",
    projectId: "shop",
    section: "now",
    text: "The spring teas go on sale on 4 April.",
    replace: true,
  },
];

export const sample = (count = 20_000): Record<string, any[]> => ({
  accounts: [
    {
      id: "claude",
      alias: "Claude",
      method: "claude-code",
      provider: "anthropic",
      status: "connected",
      models: ["sonnet", "opus", "haiku"],
    },
    { id: "gpt", alias: "ChatGPT", method: "codex", provider: "openai", status: "connected", models: ["gpt-5.2"] },
    { id: "old", alias: "Work account", method: "api", provider: "mistral", status: "expired" },
  ],
  agents: [
    {
      id: "ada",
      name: "Ada",
      avatar: "v3-121-amina",
      role: "Research and reports",
      accountId: "claude",
      permission: "read-only",
      autoApprove: true,
    },
    {
      id: "ben",
      name: "Ben",
      avatar: "v3-23-boris",
      role: "Code",
      accountId: "claude",
      permission: "ask",
      fallbackAccounts: ["gpt"],
    },
    {
      id: "cleo",
      name: "Cleo",
      avatar: "v3-60-maya",
      role: "The shop, from the first photo to the parcel",
      permission: "full",
      promotionKit: true,
      projects: ["shop"],
      publishChannels: ["instagram", "facebook", "discord", "linkedin"].map((name) => `publish-channel:${name}`),
    },
  ],
  projects: [{ id: "shop", name: "Tea shop", icon: "shop", folder: "/home/me/shop" }],
  conversations: Array.from({ length: count }, (_, index) => conversation(index)),
  tasks: [
    ...Array.from({ length: Math.min(count, 5000) }, (_, index) => run(index)).reverse(),
    ...delegatedRuns,
    ...(automaticRuns() as any[]),
  ],
  settings: [...proposals, ...automation(), ...calendars, contacts(), mailbox, ...promotionSettings()],
  todos,
  plans,
  media: media(),
  boards: boards(),
  posts: posts(),
  jobs: jobs(),
  messages: [...messages("chat-0", 6), ...messages("chat-1", 300), ...messages("chat-2", 4), ...imported()],
});
