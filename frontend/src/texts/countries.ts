/** Where days have names. */
export const countries = "at bg cz de dk ee es fi fr gr hr hu it lt lv pl ru se sk us".split(" ");

/** By the language; where that tells nothing, and for Austria, by the country that the system is set to. */
export function firstCountry(language: string, system: string): string {
  const region = /-([A-Za-z]{2})\b/.exec(system)?.[1]?.toLowerCase() ?? "";
  const own = language === "cs" ? "cz" : language;
  if (countries.includes(own) && !(own === "de" && region === "at")) return own;
  return countries.includes(region) && region !== "us" ? region : "";
}
