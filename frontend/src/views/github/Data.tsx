import { PlainInput } from "../../components/PlainText";
import { t } from "../../texts";
import type { RepositoryData } from "./connections";

export function titleOf({ data }: RepositoryData): string {
  if (data.operation === "file") return data.path;
  return data.operation === "issues" ? t("Open issues", "Otevřené issues") : t("Summary", "Přehled");
}

/** Converts lists to objects, so that their texts are as readable as the others. */
const toNamedMembers = (value: unknown) =>
  Array.isArray(value) ? Object.fromEntries(value.map((item, index) => [String(index + 1), item])) : value;

/** The exact data that an agent gets. */
export function Data({ read }: { read: RepositoryData }) {
  const content = JSON.parse(read.data.content) as Record<string, unknown>;
  return (
    <PlainInput
      input={Object.fromEntries(Object.entries(content).map(([name, value]) => [name, toNamedMembers(value)]))}
    />
  );
}
