import { call } from "./call";

/** Opens a web address in the person's own browser. */
export const openLink = (url: string) => call("open_web_link", { url });
