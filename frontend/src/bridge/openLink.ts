import { call } from "./call";

/** Opens a web address in the user's browser. */
export const openLink = (url: string) => call("open_web_link", { url });
