import { announceInWindow } from "../bridge/call";
import { createStore, useStore } from "../bridge/store";
import { answerInWords } from "./answerData";
import { markInvisibleInLine } from "./invisibleCharacters";

/** Maximum number of characters read aloud. Longer texts are cut off or not read. */
const maxLength = 300;

const announcement = createStore({ count: 0, text: "" });

/** Makes screen readers announce what is otherwise only visible, such as a completed action or a question. */
export function announce(text: string) {
  announcement.set(({ count }) => ({ count: count + 1, text }));
  announceInWindow(text);
}

/** Returns the beginning of a text, for use in an announcement. */
export const toAnnouncement = (text: string) => markInvisibleInLine(text.trim()).slice(0, maxLength);

/** Returns a short answer as plain text for screen readers, an empty string for a long one. */
export async function toSpokenText(answer: string): Promise<string> {
  const words = answerInWords(answer);
  if (words.length > maxLength) return "";
  const { markdownToHtml } = await import("./markdownToHtml");
  return new DOMParser().parseFromString(markdownToHtml(words), "text/html").body.textContent.trim();
}

export function Announcer() {
  const { count, text } = useStore(announcement);
  return (
    <p role="status" className="only-spoken">
      {/* The new key makes screen readers repeat the same text. */}
      <span key={count}>{text}</span>
    </p>
  );
}
