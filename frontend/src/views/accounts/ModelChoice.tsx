import type { Account } from "../../bridge/records";
import { type Option, Select } from "../../parts/Menu";
import { t } from "../../texts";
import { type Route, modelList, unpack } from "./models";

interface Props {
  accounts: readonly Account[];
  chosen: Route;
  /** What holds while nothing is chosen. */
  automatic: Omit<Option<string>, "value">;
  label?: string;
  /** Inside a composer. */
  bare?: boolean;
  onChange: (route: Required<Route>) => unknown;
}

/** One list of the models of all accounts. Where a service does not list them, their names can be typed. */
export function ModelChoice({ accounts, chosen, automatic, label, bare, onChange }: Props) {
  return (
    <Select
      bare={bare}
      showLabel={!bare}
      label={label ?? t("Model", "Model")}
      {...modelList(accounts, chosen, { value: "", ...automatic })}
      onChange={(value) => onChange(unpack(value))}
    />
  );
}
