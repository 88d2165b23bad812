import { speak } from "../bridge/call";
import { createStore, useStore } from "../bridge/store";
import { inWords } from "./answerData";
import { showInLine } from "./unseen";

/** What is longer is begun only, or left to be read at the person's own pace. */
const longest = 300;

const told = createStore({ turn: 0, text: "" });

/** Says what others see by themselves: that something is done, has come, or asks. */
export function tell(text: string) {
  told.set(({ turn }) => ({ turn: turn + 1, text }));
  speak(text);
}

/** The beginning of a text, as part of a sentence that is told. */
export const shortly = (text: string) => showInLine(text.trim()).slice(0, longest);

/** A short answer as it is read aloud: without the signs that format it. Nothing of a long one. */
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
      {/* The same words again are news too. */}
      <span key={turn}>{text}</span>
    </p>
  );
}
