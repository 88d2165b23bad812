/** Codes of the countries with a name day calendar. */
export const nameDayCountries = "at bg cz de dk ee es fi fr gr hr hu it lt lv pl ru se sk us".split(" ");

/**
 * Returns the country whose name days are shown at first: that of the language, otherwise that of the system, as for
 * Austria. Empty if there is none.
 */
export function defaultNameDayCountry(language: string, system: string): string {
  const region = /-([A-Za-z]{2})\b/.exec(system)?.[1]?.toLowerCase() ?? "";
  const own = language === "cs" ? "cz" : language;
  if (nameDayCountries.includes(own) && !(own === "de" && region === "at")) return own;
  return nameDayCountries.includes(region) && region !== "us" ? region : "";
}
