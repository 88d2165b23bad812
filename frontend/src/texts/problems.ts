import { Refusal, noAnswer } from "../bridge/call";
import { currentFailures, t } from ".";

type Pattern = [sentence: RegExp, words: string];

const compiled = new WeakMap<object, Pattern[]>();

/** The sentences that name something, which `{}` stands for. The one that says most is tried first. */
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

/** A sentence of the back end in words that fit this system and the reader's language, as `failures.json` has them. */
function inWords(sentence: string): string | undefined {
  const failures = currentFailures();
  if (Object.hasOwn(failures, sentence)) return failures[sentence];
  for (const [pattern, words] of patterns(failures)) {
    const named = pattern.exec(sentence);
    if (named)
      return words.replace(/\{(\d)\}/g, (_, index) => inWords(named[Number(index) + 1]!) ?? named[Number(index) + 1]!);
  }
  return undefined;
}

/** A text of the back end in which such a sentence stands. */
export const explainIn = (text: string, sentence?: string) =>
  sentence ? text.replace(sentence, () => explain(sentence)) : text;

/** The sentence that a person reads about a failure. */
export function explain(problem: unknown): string {
  const message = problem instanceof Error ? problem.message : String(problem);
  if (message === noAnswer)
    return t(
      "Tavrel isn't responding. Your text is still here; try again in a moment.",
      "Tavrel neodpovídá. Váš text tu zůstává; zkuste to za chvíli znovu.",
    );
  // A fault of the pages themselves can sound like one of the back end's.
  const words = problem instanceof TypeError ? undefined : inWords(message);
  const isForPerson = problem instanceof Refusal || typeof problem === "string";
  const told = words ?? (isForPerson ? message : t("Something went wrong: {0}", "Něco se pokazilo: {0}", message));
  // The back end calls what it hides in the words of other programs so, whatever the language.
  return told.replaceAll("[skryto]", t("[hidden]", "[skryto]"));
}
