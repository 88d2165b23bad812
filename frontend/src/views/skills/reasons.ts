import { t } from "../../texts";

/** Why a skill can't be given with its files, as its reader is told. */
export function reasonInWords(reason: string, files: readonly string[]): string {
  const asks = /^Skill directive '(.*)' requires/.exec(reason);
  if (asks) return t("It asks for its own settings: {0}", "Chce vlastní nastavení: {0}", asks[1]!);
  if (reason.startsWith("Scripts, configuration"))
    return `${t(
      "It includes scripts or other files that aren't plain text.",
      "Přináší skripty nebo jiné soubory než prostý text.",
    )} (${files.join(", ")})`;
  if (reason.startsWith("Dynamic commands"))
    return t("It would run commands while being read.", "Při čtení by spouštěla příkazy.");
  return t("Its name or description is written in an unusual way.", "Její název nebo popis je zapsán neobvykle.");
}

/** What a text mentions beside words to read, by the names that the back end has for it. */
const asked = (): Record<string, string> => ({
  "Dynamic shell interpolation": t("commands that run while it is read", "příkazy, které se spustí při čtení"),
  "Dynamic shell block": t("commands that run while it is read", "příkazy, které se spustí při čtení"),
  "Declared tools": t("certain tools", "určité nástroje"),
  Hooks: t("commands that start by themselves", "příkazy, které se spouštějí samy"),
  "Forked context": t("an agent of its own", "vlastní agent"),
  "MCP/tool connection": t("a tool server", "server s nástroji"),
  "Supporting scripts": t("scripts", "skripty"),
  "Supporting references": t("more files", "další soubory"),
});

/** A skill that `comesWhole` has the files it refers to; why one doesn't already tells all but tool servers. */
export const asksInWords = (requirements: readonly string[] = [], comesWhole?: boolean): string[] => {
  const words = asked();
  const missing = requirements.filter((one) =>
    comesWhole === false ? one === "MCP/tool connection" : !comesWhole || one !== "Supporting references",
  );
  return [...new Set(missing.map((one) => words[one] ?? one))];
};
