import type { Language } from ".";

/** Short words that are in nearly every text of a language, but rare in the others. */
const common: Record<Language, string> = {
  en: "the of and is are you your that this with for it not have can from was will",
  cs: "je se že pro jsou které nebo jako aby také není bude jsem můžete byl při ale už",
  de: "der die das und ist nicht sie mit ein eine für auf den dem wird sind auch ich",
  es: "el los las que es una por con para del se su lo más como está son pero",
  fr: "le les des est une dans pour que vous pas sur du qui avec au ce sont je",
  it: "il che di è un per non con sono della gli questo nel si ho alla anche più",
  nl: "de het een van is en niet dat voor met zijn op je ook deze wordt naar maar",
  pl: "jest się nie na że do to są dla jak oraz który może być przez tego czy już",
  pt: "o os uma que é não para com do da em você mais são por foi ao seu",
};

const sets = Object.entries(common).map(
  ([language, words]) => [language as Language, new Set(words.split(" "))] as const,
);

/** Returns the language of a text, for reading it aloud. Undefined if that is not clear. */
export function languageOf(text: string): Language | undefined {
  const words = text.toLowerCase().match(/\p{L}+/gu) ?? [];
  const [first, second] = sets
    .map(([language, known]) => ({ language, count: words.filter((word) => known.has(word)).length }))
    .sort((left, right) => right.count - left.count);
  return first!.count >= 2 && first!.count > second!.count ? first!.language : undefined;
}
