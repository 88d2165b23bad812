import { speak } from "../bridge/call";
import { createStore, useStore } from "../bridge/store";
import { inWords } from "./answerData";
import { showInLine } from "./unseen";

/** Maximum number of characters read aloud. Longer texts are cut off or not read. */
const longest = 300;

const told = createStore({ turn: 0, text: "" });

/** Makes screen readers announce what is otherwise only visible, such as a completed action or a question. */
export function tell(text: string) {
  told.set(({ turn }) => ({ turn: turn + 1, text }));
  speak(text);
}

/** Returns the beginning of a text, for use in an announcement. */
export const shortly = (text: string) => showInLine(text.trim()).slice(0, longest);

/** Returns a short answer as plain text for screen readers, an empty string for a long one. */
export async function readAloud(answer: string): Promise<string> {
  const words = inWords(answer);
  if (words.length > longest) return "";
  const { toHtml } = await import("./formatted");
  return new DOMParser().parseFromString(toHtml(words), "text/html").body.textContent.trim();
}

export function Told() {
  const { turn, text } = useStore(told);
  return (
    <p role="status" className="only-spoken">
      {/* The new key makes screen readers repeat the same text. */}
      <span key={turn}>{text}</span>
    </p>
  );
}
