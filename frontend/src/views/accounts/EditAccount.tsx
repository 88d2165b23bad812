import { useState } from "react";
import { call } from "../../bridge/call";
import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { saveRecord } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Problem } from "../../components/Page";
import { t } from "../../texts";
import css from "./accounts.module.css";
import { checkAccount, isSameOrigin, connectionProblem, replaceKey, completeUrl } from "./connectAccount";

const nameOf = (model: string | { id: string; name?: string }) =>
  typeof model === "string" ? model : (model.name ?? model.id);

export function EditAccount({ account, onClose }: { account: Account; onClose: () => void }) {
  const [alias, setAlias] = useState(account.alias);
  const [key, setKey] = useState("");
  const [address, setAddress] = useState(account.endpoint ?? "");
  const { key: takesKey, service } = methodOf(account);
  const initialProblem = takesKey ? connectionProblem(account) : undefined; // probably the reason for opening this dialog
  const [problem, setProblem] = useState(initialProblem);
  const [working, setWorking] = useState(false);
  const hasAddress = service && Boolean(account.endpoint);
  const endpoint = hasAddress ? completeUrl(address, account.provider) : account.endpoint;
  const isElsewhere = hasAddress && !isSameOrigin(endpoint!, account.endpoint!);
  const needsKey = isElsewhere && account.provider !== "local";
  const ready = Boolean(alias.trim() && (!hasAddress || address.trim()) && (!needsKey || key.trim()));
  const save = async () => {
    if (working || !ready) return;
    setWorking(true);
    setProblem(undefined);
    try {
      const isMoved = endpoint !== account.endpoint;
      if (alias !== account.alias || isMoved) await saveRecord("accounts", { ...account, alias, endpoint });
      if (isElsewhere) await replaceKey(account.id, key.trim());
      else if (key.trim()) await call("save_api_key", { id: account.id, key: key.trim() });
      const isTried = key.trim() || isMoved || (initialProblem && alias === account.alias);
      const found = isTried ? connectionProblem(await checkAccount(account.id)) : undefined;
      if (found === undefined) return onClose();
      setProblem(found);
    } catch (failure) {
      setProblem(failure);
    }
    setWorking(false);
  };
  return (
    <Dialog
      title={account.alias}
      onClose={onClose}
      onSubmit={save}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button type="submit" tone="main" busy={working} disabled={!ready}>
            {t("Save", "Uložit")}
          </Button>
        </>
      }
    >
      <TextField label={t("Name", "Název")} value={alias} onChange={setAlias} />
      {hasAddress && <TextField label={t("Address", "Adresa")} value={address} onChange={setAddress} />}
      {takesKey && (
        <TextField
          type="password"
          label={t("New API key", "Nový klíč API")}
          hint={
            isElsewhere
              ? t(
                  "The saved key belongs to another address. Enter the one for this address.",
                  "Uložený klíč patří k jiné adrese. Zadejte klíč pro tuto adresu.",
                )
              : t("Leave empty to keep the saved one.", "Nechte prázdné, aby zůstal ten uložený.")
          }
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
