import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { t } from "../../texts";

export const effortOptions = () => [
  { value: "", label: t("As usual", "Obvyklé") },
  { value: "low", label: t("Low", "Nízké"), hint: t("Quick and cheap", "Rychle a levně") },
  { value: "medium", label: t("Medium", "Střední") },
  { value: "high", label: t("High", "Vysoké") },
  { value: "xhigh", label: t("Very high", "Velmi vysoké") },
  { value: "max", label: t("Highest", "Nejvyšší"), hint: t("Takes its time", "Dá si na čas") },
];

type Model = string | { id: string; name?: string };

const modelsOf = (account: Account): Model[] => [
  ...(methodOf(account).names?.map((id) => ({ id, name: id[0]!.toUpperCase() + id.slice(1) })) ?? account.models ?? []),
  ...(account.extraModels ?? []),
];

/** One that does not tell its models takes their names as the person writes them. */
export const takesAnyModel = (account: Account) =>
  !["listed", "offered"].includes(methodOf(account).model ?? "") && modelsOf(account).length === 0;

/** What an account offers, with the chosen one even if it is offered no more. */
export function modelOptions(account: Account | undefined, chosen: string | undefined) {
  const known = (account ? modelsOf(account) : []).map((model) =>
    typeof model === "string" ? { value: model, label: model } : { value: model.id, label: model.name ?? model.id },
  );
  if (chosen && !known.some(({ value }) => value === chosen)) known.push({ value: chosen, label: chosen });
  return [{ value: "", label: t("The account's own choice", "Podle účtu") }, ...known];
}
