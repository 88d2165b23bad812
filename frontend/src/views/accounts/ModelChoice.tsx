import type { Account } from "../../bridge/records";
import { type Option, Select } from "../../components/Menu";
import { t } from "../../texts";
import { type ModelRoute, modelList, parseRoute } from "./models";

interface Props {
  accounts: readonly Account[];
  chosen: ModelRoute;
  /** The option that stands for no choice. */
  automatic: Omit<Option<string>, "value">;
  label?: string;
  /** Without a frame, for use inside a composer. */
  bare?: boolean;
  onChange: (route: Required<ModelRoute>) => unknown;
}

/** Selects a model from the models of all accounts. Names can be typed for services that don't list their models. */
export function ModelChoice({ accounts, chosen, automatic, label, bare, onChange }: Props) {
  return (
    <Select
      bare={bare}
      showLabel={!bare}
      label={label ?? t("Model", "Model")}
      {...modelList(accounts, chosen, { value: "", ...automatic })}
      onChange={(value) => onChange(parseRoute(value))}
    />
  );
}
