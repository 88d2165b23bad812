import { useState } from "react";
import { t } from "../texts";
import { Button } from "./Button";
import { Dialog } from "./Dialog";
import { TextField } from "./Field";
import { Problem } from "./Page";
import { useAttempt } from "./useAttempt";

interface Props {
  title: string;
  lead: string;
  addressLabel: string;
  tokenLabel: string;
  onConnect: (url: string, token: string) => Promise<unknown>;
  /** Set if there is a connection. */
  onDisconnect?: () => Promise<unknown>;
  onClose: () => void;
}

/** Dialog to connect a service by its URL and a token. */
export function ConnectServiceDialog({
  title,
  lead,
  addressLabel,
  tokenLabel,
  onConnect,
  onDisconnect,
  onClose,
}: Props) {
  const [url, setUrl] = useState("");
  const [token, setToken] = useState("");
  const { busy, problem, attempt } = useAttempt();
  const change = (work: () => Promise<unknown>) => attempt(() => work().then(onClose));
  return (
    <Dialog
      title={title}
      lead={lead}
      onClose={onClose}
      onSubmit={() => change(() => onConnect(url, token))}
      footer={
        <>
          {onDisconnect && <Button onPress={() => change(onDisconnect)}>{t("Disconnect", "Odpojit")}</Button>}
          <Button tone="main" type="submit" busy={busy}>
            {t("Connect", "Připojit")}
          </Button>
        </>
      }
    >
      <TextField label={addressLabel} placeholder="https://" value={url} onChange={setUrl} />
      <TextField type="password" label={tokenLabel} value={token} onChange={setToken} />
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}
