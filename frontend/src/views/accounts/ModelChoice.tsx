import { useEffect, useRef, useState } from "react";
import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { TextField } from "../../parts/Field";
import { Select } from "../../parts/Menu";
import { t } from "../../texts";
import { modelOptions, takesAnyModel } from "./models";

interface Props {
  account: Account | undefined;
  value: string | undefined;
  onChange: (model: string) => unknown;
}

/** One of the account's models, or the name of one where the service does not list them. */
export function ModelChoice({ account, value = "", onChange }: Props) {
  if (account && takesAnyModel(account)) {
    const empty =
      methodOf(account).model === "needed"
        ? t("Name of the model", "Název modelu")
        : t("The account's own choice", "Podle účtu");
    return <ModelName key={account.id} {...{ value, onChange, empty }} />;
  }
  return (
    <Select
      showLabel
      label={t("Model", "Model")}
      value={value}
      options={modelOptions(account, value)}
      disabled={!account}
      onChange={onChange}
    />
  );
}

function ModelName({ value, onChange, empty }: { value: string; onChange: Props["onChange"]; empty: string }) {
  const [written, setWritten] = useState(value);
  const take = useRef(() => {});
  take.current = () => written.trim() !== value && onChange(written.trim());
  useEffect(() => () => take.current(), []); // what surrounds the field may close before the focus leaves it
  return (
    <TextField
      quiet
      label={t("Model", "Model")}
      placeholder={empty}
      value={written}
      onChange={setWritten}
      onBlur={() => take.current()}
    />
  );
}
