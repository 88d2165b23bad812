/** Codes of the countries with a name day calendar. */
export const countries = "at bg cz de dk ee es fi fr gr hr hu it lt lv pl ru se sk us".split(" ");

/**
 * Returns the country whose name days are shown at first: that of the language, otherwise that of the system, as for
 * Austria. Empty if there is none.
 */
export function firstCountry(language: string, system: string): string {
  const region = /-([A-Za-z]{2})\b/.exec(system)?.[1]?.toLowerCase() ?? "";
  const own = language === "cs" ? "cz" : language;
  if (countries.includes(own) && !(own === "de" && region === "at")) return own;
  return countries.includes(region) && region !== "us" ? region : "";
}
