interface Page {
  id?: string;
  name?: string;
  access_token?: string;
  instagram_business_account?: { id?: string };
}

export interface ChannelKeys {
  platform: "instagram" | "facebook";
  credentials: Record<string, string>;
}

function parsePages(text: string): Page[] {
  try {
    const answer = JSON.parse(text.slice(text.indexOf("{"), text.lastIndexOf("}") + 1)) as Page & { data?: Page[] };
    return answer.data ?? [answer];
  } catch {
    return [];
  }
}

/** Returns the keys of all Pages and linked Instagram accounts in the JSON that the user copied from Meta's page. */
export function readMetaPages(answer: string): ChannelKeys[] {
  return parsePages(answer).flatMap(({ id, access_token, instagram_business_account }): ChannelKeys[] => {
    if (!id || !access_token) return [];
    const keys = { pageId: id, pageToken: access_token };
    const instagram = instagram_business_account?.id;
    return [
      ...(instagram ? [{ platform: "instagram" as const, credentials: { ...keys, igUserId: instagram } }] : []),
      { platform: "facebook", credentials: keys },
    ];
  });
}
