import { ExternalLink } from "lucide-react";
import { useEffect, useState } from "react";
import { openLink } from "../../bridge/openLink";
import { useAsync } from "../../bridge/useAsync";
import { Button } from "../../components/Button";
import { CopyButton } from "../../components/Code";
import { Dialog } from "../../components/Dialog";
import { Problem } from "../../components/Page";
import { notify } from "../../components/Toast";
import { counted, t } from "../../texts";
import css from "./phone.module.css";
import {
  type Access,
  type PairingCode,
  type PhoneConnection,
  kindOf,
  loadAccess,
  makeCode,
  defaultConnection,
} from "./phones";

/** Command that allows Tavrel to set up an HTTPS page through Tailscale. Has to be run once on Linux. */
const setupCommand = "sudo tailscale set --operator=$USER";

/** Instructions for Tailscale, the only way for phones if Tavrel's own connection isn't available. */
function TailscaleInstructions({ onClose, onReady }: { onClose: () => void; onReady: () => Promise<unknown> }) {
  const [missing, setMissing] = useState(false);
  return (
    <Dialog
      title={t("First you need Tailscale", "Nejdřív je potřeba Tailscale")}
      lead={t(
        "With it your phone reaches this computer from anywhere, and nobody in between can read along. It's free for personal use.",
        "Telefon se přes něj k tomuhle počítači dostane odkudkoli a nikdo po cestě nic nepřečte. Pro osobní použití je zdarma.",
      )}
      onClose={onClose}
      footer={
        <>
          <Button icon={ExternalLink} onPress={() => openLink("https://tailscale.com/download")}>
            {t("Get Tailscale", "Stáhnout Tailscale")}
          </Button>
          <Button tone="main" onPress={() => onReady().then(() => setMissing(true))}>
            {t("Done, next", "Hotovo, dál")}
          </Button>
        </>
      }
    >
      <ol className={css.steps}>
        <li>{t("Install it on this computer and on the phone.", "Nainstalujte ho na počítači i v telefonu.")}</li>
        <li>{t("Sign in on both with the same account.", "Na obou se přihlaste stejným účtem.")}</li>
      </ol>
      {missing && (
        <Problem
          problem={t(
            "This computer isn't connected to Tailscale yet. Open it here and sign in.",
            "Tento počítač zatím k Tailscale připojený není. Otevřete ho tady a přihlaste se.",
          )}
        />
      )}
    </Dialog>
  );
}

interface Props {
  access: Access;
  initialCode: PairingCode;
  /**
   * The phones that were connected when the code was made. The page around this dialog can learn of a new one first.
   */
  knownPhones: Access["devices"];
  onClose: () => void;
}

/** Pairing code for one phone. The dialog closes as soon as that is connected. */
function PairingDialog({ access, initialCode: first, knownPhones: before, onClose }: Props) {
  const [code, setCode] = useState(first);
  const [currentConnection, setCurrentConnection] = useState<PhoneConnection>(defaultConnection(access));
  const [secondsLeft, setSecondsLeft] = useState(first.expiresIn);
  const now = useAsync(loadAccess, []);
  const renewCode = async (connection = currentConnection) => {
    const next = await makeCode(now.value ?? access, connection);
    setCurrentConnection(connection);
    setCode(next);
  };
  useEffect(() => {
    const end = Date.now() + code.expiresIn * 1000;
    const tick = () => {
      setSecondsLeft(Math.max(0, end - Date.now()) / 1000);
      void now.reload();
    };
    tick();
    const timer = setInterval(tick, 1500);
    return () => clearInterval(timer);
  }, [code]);
  const newPhone = now.value?.devices.find(({ id }) => before.every((known) => known.id !== id));
  useEffect(() => {
    if (!newPhone) return;
    notify(t("{0} is connected", "Připojeno: {0}", kindOf(newPhone)));
    onClose();
  }, [newPhone?.id]);
  const minutes = Math.ceil(secondsLeft / 60);
  return (
    <Dialog title={t("Connect a phone", "Připojit telefon")} onClose={onClose}>
      <div className={css.code} tabIndex={-1} data-first>
        <img
          data-over={minutes === 0 || undefined}
          src={`data:image/svg+xml,${encodeURIComponent(code.qr)}`}
          alt={t("Code to scan", "Kód k naskenování")}
        />
        {minutes === 0 ? (
          <Button tone="main" onPress={() => renewCode()}>
            {t("Show a new code", "Ukázat nový kód")}
          </Button>
        ) : (
          <>
            <p>
              {t(
                "Point the phone's camera at it, and open the address that appears.",
                "Namiřte na něj fotoaparát telefonu a otevřete adresu, která se objeví.",
              )}
            </p>
            <p>
              <small>{t("If the phone asks for a code", "Když se telefon zeptá na kód")}</small>
              <code>{`${code.code.slice(0, 4)} ${code.code.slice(4)}`}</code>
            </p>
          </>
        )}
        {!code.secure && code.certificates === false && (
          <div className={css.dictationHint}>
            <p>
              {t(
                "To dictate on the phone too, turn on HTTPS certificates in Tailscale's settings and connect again.",
                "Abyste mohli na telefonu i diktovat, zapněte v nastavení Tailscale certifikáty HTTPS a připojte se znovu.",
              )}
            </p>
            <Button size="small" icon={ExternalLink} onPress={() => openLink("https://login.tailscale.com/admin/dns")}>
              {t("Tailscale's settings", "Nastavení Tailscale")}
            </Button>
          </div>
        )}
        {!code.secure && code.certificates !== false && (
          <div className={css.dictationHint}>
            <p>
              {t(
                "To dictate on the phone too, run this once on the computer and connect again:",
                "Abyste mohli na telefonu i diktovat, spusťte na počítači jednou tohle a připojte se znovu:",
              )}
            </p>
            <span>
              <code>{setupCommand}</code>
              <CopyButton text={setupCommand} />
            </span>
          </div>
        )}
        <footer>
          {minutes > 0 && (
            <small>
              {counted(
                minutes,
                ["Works for one phone, for {0} more minute", "Works for one phone, for {0} more minutes"],
                [
                  "Pro jeden telefon, ještě {0} minutu",
                  "Pro jeden telefon, ještě {0} minuty",
                  "Pro jeden telefon, ještě {0} minut",
                ],
              )}
            </small>
          )}
          {currentConnection === "relay" && access.tailscale && (
            <Button size="small" tone="quiet" onPress={() => renewCode("tailscale")}>
              {t("Use Tailscale instead", "Raději přes Tailscale")}
            </Button>
          )}
        </footer>
      </div>
    </Dialog>
  );
}

interface ConnectProps {
  access: Access;
  onDone: () => Promise<unknown>;
}

/** Returns the dialog that the button opens: the pairing code, or what is needed to get one. */
export function usePairingDialog({ access, onDone }: ConnectProps) {
  const [code, setCode] = useState<Pick<Props, "initialCode" | "knownPhones">>();
  const [needsTailscale, setNeedsTailscale] = useState(false);
  const [problem, setProblem] = useState<unknown>();
  const close = () => {
    setCode(undefined);
    setNeedsTailscale(false);
    void onDone();
  };
  const begin = async () => {
    setProblem(undefined);
    const now = await loadAccess();
    const connection = defaultConnection(now);
    if (connection === "tailscale" && !now.tailscale) return setNeedsTailscale(true);
    setNeedsTailscale(false);
    try {
      setCode({ initialCode: await makeCode(now, connection), knownPhones: now.devices });
    } catch (failure) {
      setProblem(failure);
    }
  };
  return {
    begin,
    problem,
    clearProblem: () => setProblem(undefined),
    dialog: needsTailscale ? (
      <TailscaleInstructions onClose={close} onReady={begin} />
    ) : (
      code && <PairingDialog access={access} {...code} onClose={close} />
    ),
  };
}
