import { PlainInput } from "../../parts/PlainText";
import { t } from "../../texts";
import type { Read } from "./connections";

export function titleOf({ data }: Read): string {
  if (data.operation === "file") return data.path;
  return data.operation === "issues" ? t("Open issues", "Otevřené issues") : t("Summary", "Přehled");
}

/** Lists become members, so that their texts are as readable as the others. */
const members = (value: unknown) =>
  Array.isArray(value) ? Object.fromEntries(value.map((item, index) => [String(index + 1), item])) : value;

/** All that an agent gets, as it stands there. */
export function Data({ read }: { read: Read }) {
  const content = JSON.parse(read.data.content) as Record<string, unknown>;
  return (
    <PlainInput input={Object.fromEntries(Object.entries(content).map(([name, value]) => [name, members(value)]))} />
  );
}
