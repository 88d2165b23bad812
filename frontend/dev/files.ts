/** Files of the sample's projects, documents for the agents, and what they remember. */

const now = Math.floor(Date.now() / 1000);

const items = [
  `- ${now - 9000} Invoices`,
  `210000 ${now - 6000} Lease.pdf`,
  `48120 ${now - 86_400} Offer for the school.pdf`,
  `2400 ${now - 600} Price list 2026.csv`,
  `913 ${now - 90_000} To do.md`,
];
const many = Array.from(
  { length: 5000 },
  (_, number) => `${number * 700} ${now - number * 60} Photo ${number + 1}.txt`,
);

/** Returns the files of a project. Its subfolders have thousands of them. */
const listing = ({ projectId, place, folder = "" }: { projectId: string; place: string; folder?: string }) => ({
  folders: [
    {
      place: place === "all" ? "work" : place,
      folder,
      path: `/home/me/Customers/${projectId}`,
      items: projectId ? `${(folder ? many : items).join("/")}/` : "",
      title: "",
    },
  ],
  gone: false,
  chats: true,
});

const repository = {
  repo: true,
  branch: "feature/spring-catalogue/prices-with-two-tax-rates",
  ahead: 2,
  behind: 1,
  changes: [{ path: "src/prices.ts" }],
  commits: [{ hash: "1f3a", subject: "Round to whole crowns", at: Math.floor(Date.now() / 1000) - 2 * 86_400 }],
};

export const filesCommands = {
  files_action: ({ action, payload }: { action: string; payload: any }) =>
    action === "list" ? listing(payload) : action === "add" ? payload.paths : true,
  dev_tools: ({ action }: { action: string }) => (action === "git" ? repository : null),
};

export const knowledgeActions = {
  documents: () => [
    { id: "d1", title: "Lease.pdf", projectId: "shop", bytes: 210_000, passages: 34, addedAt: now - 5000 },
    { id: "d2", title: "House style.md", projectId: "", bytes: 4100, passages: 4, addedAt: now - 700_000 },
  ],
  documentPreview: () => ({ text: "The rent is due on the fifth day of each month.", passages: 34 }),
  remembered: ({ projectId }: { projectId: string }) => [
    { id: "m1", text: "Prices always include VAT.", projectId, createdAt: now - 4000 },
    { id: "m2", text: "The school pays within 30 days.", source: "agent", projectId, createdAt: now - 90_000 },
    {
      id: "m3",
      text: "Ada (opus) on 2026-05-01 10:00 UTC: asked: Which bulbs sell best? | answered: Tulips.",
      generated: true,
      conversationId: "chat-1",
      projectId,
      createdAt: now - 200_000,
    },
  ],
};
