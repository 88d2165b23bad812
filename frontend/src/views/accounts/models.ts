import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import type { Option } from "../../components/Menu";
import { t } from "../../texts";

export const effortOptions = () => [
  { value: "", label: t("Default", "Výchozí") },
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

/** Whether the account lists no models, so that the user types their names. */
export const takesAnyModel = (account: Account) =>
  !["listed", "offered"].includes(methodOf(account).model ?? "") && modelsOf(account).length === 0;

export interface ModelRoute {
  accountId?: string;
  model?: string;
}

// Account ids contain no spaces, but model names can.
const formatRoute = ({ accountId = "", model = "" }: ModelRoute) => (accountId ? `${accountId} ${model}` : "");

export function parseRoute(value: string): Required<ModelRoute> {
  const [accountId = "", ...model] = value.split(" ");
  return { accountId, model: model.join(" ") };
}

/** Returns the account's name, with the signed-in email address if several accounts have the same name. */
function groupOf({ alias, identityEmail }: Account, all: readonly Account[]): string {
  const isUnique = all.filter((account) => account.alias === alias).length === 1;
  return isUnique || !identityEmail ? alias : `${alias} (${identityEmail})`;
}

/** Returns the models of all accounts as options, by account. Includes a chosen one that is no longer offered. */
export function modelList(accounts: readonly Account[], chosen: ModelRoute, automatic: Option<string>) {
  const optionOf = (account: Account, model: string, label: string): Option<string> => {
    const group = groupOf(account, accounts);
    return {
      value: formatRoute({ accountId: account.id, model }),
      label,
      hint: account.remoteModels?.includes(model)
        ? t("At Ollama, not on this computer", "U Ollamy, ne na tomto počítači")
        : undefined,
      group,
      whenChosen: model ? `${group} · ${label}` : group,
    };
  };
  const options = accounts.flatMap((account) => [
    ...(methodOf(account).model === "needed" && takesAnyModel(account)
      ? []
      : [optionOf(account, "", t("Account default", "Výchozí podle účtu"))]),
    ...modelsOf(account).map((model) =>
      typeof model === "string" ? optionOf(account, model, model) : optionOf(account, model.id, model.name ?? model.id),
    ),
  ]);
  const value = formatRoute(chosen);
  const account = accounts.find(({ id }) => id === chosen.accountId);
  if (account && !options.some((option) => option.value === value)) {
    const last = options.findLastIndex(({ group }) => group === groupOf(account, accounts));
    const name = chosen.model || t("Account default", "Výchozí podle účtu");
    options.splice(last + 1, 0, optionOf(account, chosen.model ?? "", name));
  }
  return {
    value: account ? value : "",
    options: [automatic, ...options],
    createOptions: accounts.some(takesAnyModel)
      ? (name: string) => accounts.filter(takesAnyModel).map((account) => optionOf(account, name, name))
      : undefined,
  };
}

/** Returns a name such as "Claude · Opus", undefined if no account is chosen. */
export function nameOfRoute(accounts: readonly Account[], route: ModelRoute): string | undefined {
  const { value, options } = modelList(accounts, route, { value: "", label: "" });
  return value ? options.find((option) => option.value === value)?.whenChosen : undefined;
}
