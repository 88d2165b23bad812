/** Returns what the user has added to a text while it was being sent. */
export const removeSentText = (sent: string) => (now: string) =>
  now.startsWith(sent) ? now.slice(sent.length).trimStart() : now;
