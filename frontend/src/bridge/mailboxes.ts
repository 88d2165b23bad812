import type { Agent, Setting } from "./records";

/** A mailbox of the person: it stands among the channels that agents publish to. */
export interface Mailbox extends Setting {
  name: string;
  enabled: boolean;
  credentials: { user?: string; from?: string };
}

export const isMailbox = (setting: Setting): setting is Mailbox =>
  setting.kind === "publish-channel" && setting.platform === "email";

/** The one that an agent reads: the first of its own that is switched on. */
export const mailboxOf = ({ publishChannels = [] }: Agent, mailboxes: Mailbox[]) =>
  publishChannels.map((id) => mailboxes.find((mailbox) => mailbox.id === id)).find((mailbox) => mailbox?.enabled);
