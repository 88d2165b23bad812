import { t } from "../../texts";

/** Why a skill can't be given with its files, as its reader is told. */
export function reasonInWords(reason: string): string {
  const asks = /^Skill directive '(.*)' requires/.exec(reason);
  if (asks) return t("It asks for its own settings: {0}", "Chce vlastní nastavení: {0}", asks[1]!);
  if (reason.startsWith("Scripts, configuration"))
    return t(
      "It includes scripts or other files that aren't plain text.",
      "Přináší skripty nebo jiné soubory než prostý text.",
    );
  if (reason.startsWith("Dynamic commands"))
    return t("It would run commands while being read.", "Při čtení by spouštěla příkazy.");
  return t("Its name or description is written in an unusual way.", "Její název nebo popis je zapsán neobvykle.");
}
