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

const question = "What should I look at first?";
const reply = `Start with **the dates**: two of them have passed.

- The offer from March is no longer valid.
- The new one needs your signature.

> Ask for a confirmation in writing.`;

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

/** An account came to its limit in the middle of an answer. */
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

/** A chat from elsewhere, in which one question was asked in two versions. */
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

/** Finished work with its outcomes, one that waits to begin and one whose changes are still in a copy. */
const run = (index: number) => ({
  id: `run-${index}`,
  conversationId: `chat-${index % 8}`,
  accountId: "claude",
  agentId: ["ada", "ben", "cleo"][index % 3],
  projectId: index % 4 ? null : "shop",
  model: "sonnet",
  prompt: subjects[(index * 3) % subjects.length],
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
    { kind: "terminal", text: "npm test -- prices", at: now },
  ],
  ...(index % 5 === 1 && {
    changes: [{ status: "M", path: "src/prices.ts" }],
    diff: "diff --git a/src/prices.ts b/src/prices.ts\n@@ -1 +1 @@\n-const tax = 0.2;\n+const tax = 0.21;\n",
    hasDiff: true,
    checkpoint: "before",
    isolated: index === 1,
    pendingMerge: index === 1,
  }),
});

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
      role: "Research and reports",
      accountId: "claude",
      permission: "read-only",
      autoApprove: true,
    },
    { id: "ben", name: "Ben", role: "Code", accountId: "claude", permission: "ask", fallbackAccounts: ["gpt"] },
    { id: "cleo", name: "Cleo", role: "The shop, from the first photo to the parcel", permission: "full" },
  ],
  projects: [{ id: "shop", name: "Tea shop", icon: "shop", folder: "/home/me/shop" }],
  conversations: Array.from({ length: count }, (_, index) => conversation(index)),
  tasks: Array.from({ length: Math.min(count, 5000) }, (_, index) => run(index)).reverse(),
  messages: [...messages("chat-0", 6), ...messages("chat-1", 300), ...messages("chat-2", 4), ...imported()],
});
