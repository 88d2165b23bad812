import { useState } from "react";
import { call } from "../bridge/call";
import { t } from "../texts";
import { Button } from "./Button";
import { Dialog } from "./Dialog";
import { TextField } from "./Field";
import { Problem } from "./Page";

/** Imports a password-protected copy as a backup of the workspace. `onDone` receives its name. */
export function OpenPortableCopy({ onClose, onDone }: { onClose: () => void; onDone: (backup: string) => unknown }) {
  const [path, setPath] = useState("");
  const [password, setPassword] = useState("");
  const [problem, setProblem] = useState<unknown>();
  const choose = async () => setPath((await call("choose_file", { purpose: "attachment" })) ?? path);
  const open = async () => {
    setProblem(undefined);
    try {
      const payload = { path, password };
      const { backup } = (await call("portable_backup", { action: "import", payload })) as { backup: string };
      onClose();
      await onDone(backup);
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <Dialog
      title={t("Use a password-protected copy", "Použít kopii s heslem")}
      lead={t(
        "Its name ends in .tavrel-backup. It can come from another computer or another user.",
        "Její název končí na .tavrel-backup. Může být z jiného počítače nebo od jiného uživatele.",
      )}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" disabled={!path || !password} onPress={open}>
            {t("Open the copy", "Otevřít kopii")}
          </Button>
        </>
      }
    >
      <TextField
        label={t("File", "Soubor")}
        value={path}
        onChange={setPath}
        end={
          <Button size="small" onPress={choose}>
            {t("Choose", "Vybrat")}…
          </Button>
        }
      />
      <TextField label={t("Password", "Heslo")} type="password" value={password} onChange={setPassword} />
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}
