import { useState } from "react";
import { call } from "../../bridge/call";
import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { saveRecord } from "../../bridge/workspace";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { TextField } from "../../parts/Field";
import { Problem } from "../../parts/Page";
import { t } from "../../texts";
import css from "./accounts.module.css";
import { check } from "./connecting";

const nameOf = (model: string | { id: string; name?: string }) =>
  typeof model === "string" ? model : (model.name ?? model.id);

export function EditAccount({ account, onClose }: { account: Account; onClose: () => void }) {
  const [alias, setAlias] = useState(account.alias);
  const [key, setKey] = useState("");
  const [problem, setProblem] = useState<unknown>();
  const [working, setWorking] = useState(false);
  const takesKey = methodOf(account).key;
  const save = async () => {
    if (working) return;
    setWorking(true);
    setProblem(undefined);
    try {
      if (alias !== account.alias) await saveRecord("accounts", { ...account, alias });
      if (key.trim()) {
        await call("save_api_key", { id: account.id, key: key.trim() });
        await check(account.id);
      }
      onClose();
    } catch (failure) {
      setProblem(failure);
      setWorking(false);
    }
  };
  return (
    <Dialog
      title={account.alias}
      onClose={onClose}
      onSubmit={save}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button type="submit" tone="main" busy={working} disabled={!alias.trim()}>
            {t("Save", "Uložit")}
          </Button>
        </>
      }
    >
      <TextField label={t("Name", "Název")} value={alias} onChange={setAlias} />
      {takesKey && (
        <TextField
          type="password"
          label={t("New API key", "Nový klíč API")}
          hint={t("Leave it empty to keep the one that is saved.", "Nechte prázdné, aby zůstal ten uložený.")}
          value={key}
          onChange={setKey}
        />
      )}
      {problem !== undefined && <Problem problem={problem} />}
      {account.models && account.models.length > 0 && (
        <section>
          <h3>{t("Models", "Modely")}</h3>
          <ul role="list" className={css.models}>
            {account.models.map((model) => (
              <li key={nameOf(model)}>{nameOf(model)}</li>
            ))}
          </ul>
        </section>
      )}
    </Dialog>
  );
}
