import { BackendError, noAnswer } from "../bridge/call";
import { currentFailures, t } from ".";

type Pattern = [sentence: RegExp, words: string];

const compiled = new WeakMap<object, Pattern[]>();

/**
 * Returns patterns for the sentences with placeholders (`{}`), the longest first, since that is the most specific one.
 */
function patterns(failures: Record<string, string>): Pattern[] {
  let found = compiled.get(failures);
  if (!found) {
    found = Object.entries(failures)
      .filter(([sentence]) => sentence.includes("{}"))
      .sort(([left], [right]) => right.length - left.length)
      .map(([sentence, words]) => {
        const parts = sentence.split("{}").map((part) => part.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
        return [new RegExp(`^${parts.join("(.*?)")}$`, "s"), words];
      });
    compiled.set(failures, found);
  }
  return found;
}

/**
 * Translates a sentence of the back end for this system and the user's language with `failures.json`. Undefined if it
 * isn't listed.
 */
function translateMessage(sentence: string): string | undefined {
  const failures = currentFailures();
  if (Object.hasOwn(failures, sentence)) return failures[sentence];
  for (const [pattern, words] of patterns(failures)) {
    const named = pattern.exec(sentence);
    if (named)
      return words.replace(
        /\{(\d)\}/g,
        (_, index) => translateMessage(named[Number(index) + 1]!) ?? named[Number(index) + 1]!,
      );
  }
  return undefined;
}

/** Translates a sentence of the back end that is part of a longer text. */
export const explainIn = (text: string, sentence?: string) =>
  sentence ? text.replace(sentence, () => explain(sentence)) : text;

/** Returns the message for the user about an error. */
export function explain(problem: unknown): string {
  const message = problem instanceof Error ? problem.message : String(problem);
  if (message === noAnswer)
    return t(
      "Tavrel isn't responding. Your text is still here; try again in a moment.",
      "Tavrel neodpovídá. Váš text tu zůstává; zkuste to za chvíli znovu.",
    );
  // Errors of the pages themselves can have the same wording as one of the back end.
  const words = problem instanceof TypeError ? undefined : translateMessage(message);
  const isForUser = problem instanceof BackendError || typeof problem === "string";
  const text = words ?? (isForUser ? message : t("Something went wrong: {0}", "Něco se pokazilo: {0}", message));
  // The back end replaces credentials in the output of other programs with this word, in every language.
  return text.replaceAll("[skryto]", t("[hidden]", "[skryto]"));
}
