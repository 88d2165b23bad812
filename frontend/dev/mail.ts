/** The mailbox of the stand-in back end. */

type Answer = (args: any, workspace: { records: Record<string, any[]> }) => unknown;

export const mailbox = {
  id: "publish-channel:shop",
  kind: "publish-channel",
  platform: "email",
  name: "Tea shop",
  enabled: true,
  credentials: { user: "hello@teashop.example", password: "saved" },
};

const inbox = [
  {
    id: 412,
    date: "2026-12-31T09:14:03+01:00",
    from: "Petr Dvořák <petr@example.com>",
    subject: "Tins for the spring",
  },
  { id: 411, date: "2026-12-30T18:02:41+01:00", from: "<orders@example.org>", subject: "" },
  { id: 409 },
];

export const mailActions: Record<string, Answer> = {
  newestMessages: () => inbox,
  deleteChannel: ({ id }, { records }) => {
    records.settings = records.settings!.filter((row) => row.id !== id);
    return true;
  },
};
