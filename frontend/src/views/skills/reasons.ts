import { t } from "../../texts";

/** Explains to the user why an agent can't get a skill together with its files. */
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

/** Requirements of a skill besides its text, by the back end's names for them. */
const requirementNames = (): Record<string, string> => ({
  "Dynamic shell interpolation": t("commands that run while it is read", "příkazy, které se spustí při čtení"),
  "Dynamic shell block": t("commands that run while it is read", "příkazy, které se spustí při čtení"),
  "Declared tools": t("certain tools", "určité nástroje"),
  Hooks: t("commands that start by themselves", "příkazy, které se spouštějí samy"),
  "Forked context": t("an agent of its own", "vlastní agent"),
  "MCP/tool connection": t("a tool server", "server nástrojů"),
  "Supporting scripts": t("scripts", "skripty"),
  "Supporting references": t("more files", "další soubory"),
});

/**
 * Returns the requirements that are not met. With `includesFiles`, the agent gets the files to which the skill refers. If
 * that is false, the reasons already tell everything except tool servers.
 */
export const requirementsInWords = (requirements: readonly string[] = [], includesFiles?: boolean): string[] => {
  const words = requirementNames();
  const missing = requirements.filter((one) =>
    includesFiles === false ? one === "MCP/tool connection" : !includesFiles || one !== "Supporting references",
  );
  return [...new Set(missing.map((one) => words[one] ?? one))];
};
