import type { Agent, Setting } from "./records";

/** A mailbox of the user. Stored as one of the channels that agents publish to. */
export interface Mailbox extends Setting {
  name: string;
  enabled: boolean;
  credentials: { user?: string; from?: string };
}

export const isMailbox = (setting: Setting): setting is Mailbox =>
  setting.kind === "publish-channel" && setting.platform === "email";

/** Returns the mailbox that an agent reads: the first one of its own that is enabled. */
export const mailboxOf = ({ publishChannels = [] }: Agent, mailboxes: Mailbox[]) =>
  publishChannels.map((id) => mailboxes.find((mailbox) => mailbox.id === id)).find((mailbox) => mailbox?.enabled);
