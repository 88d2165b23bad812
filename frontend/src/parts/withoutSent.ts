/** What the person has written on while a text was on its way. */
export const withoutSent = (sent: string) => (now: string) =>
  now.startsWith(sent) ? now.slice(sent.length).trimStart() : now;
