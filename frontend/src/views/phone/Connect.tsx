import { ExternalLink } from "lucide-react";
import { useEffect, useState } from "react";
import { openLink } from "../../bridge/links";
import { useAnswer } from "../../bridge/useAnswer";
import { Button } from "../../parts/Button";
import { CopyButton } from "../../parts/Code";
import { Dialog } from "../../parts/Dialog";
import { Problem } from "../../parts/Page";
import { notify } from "../../parts/Toast";
import { counted, t } from "../../texts";
import css from "./phone.module.css";
import { type Access, type PairingCode, type Way, kindOf, loadAccess, makeCode, usualWay } from "./phones";

/** Command that allows Tavrel to set up an HTTPS page through Tailscale. Has to be run once on Linux. */
const cure = "sudo tailscale set --operator=$USER";

/** Instructions for Tailscale, the only way for phones if Tavrel's own connection isn't available. */
function GetTailscale({ onClose, onReady }: { onClose: () => void; onReady: () => Promise<unknown> }) {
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
  first: PairingCode;
  /**
   * The phones that were connected when the code was made. The page around this dialog can learn of a new one first.
   */
  before: Access["devices"];
  onClose: () => void;
}

/** Pairing code for one phone. The dialog closes as soon as that is connected. */
function ShownCode({ access, first, before, onClose }: Props) {
  const [code, setCode] = useState(first);
  const [via, setVia] = useState<Way>(usualWay(access));
  const [left, setLeft] = useState(first.expiresIn);
  const now = useAnswer(loadAccess, []);
  const anew = async (way = via) => {
    const next = await makeCode(now.value ?? access, way);
    setVia(way);
    setCode(next);
  };
  useEffect(() => {
    const end = Date.now() + code.expiresIn * 1000;
    const tick = () => {
      setLeft(Math.max(0, end - Date.now()) / 1000);
      void now.reload();
    };
    tick();
    const timer = setInterval(tick, 1500);
    return () => clearInterval(timer);
  }, [code]);
  const come = now.value?.devices.find(({ id }) => before.every((known) => known.id !== id));
  useEffect(() => {
    if (!come) return;
    notify(t("{0} is connected", "Připojeno: {0}", kindOf(come)));
    onClose();
  }, [come?.id]);
  const minutes = Math.ceil(left / 60);
  return (
    <Dialog title={t("Connect a phone", "Připojit telefon")} onClose={onClose}>
      <div className={css.code} tabIndex={-1} data-first>
        <img
          data-over={minutes === 0 || undefined}
          src={`data:image/svg+xml,${encodeURIComponent(code.qr)}`}
          alt={t("Code to scan", "Kód k naskenování")}
        />
        {minutes === 0 ? (
          <Button tone="main" onPress={() => anew()}>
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
          <div className={css.cure}>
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
          <div className={css.cure}>
            <p>
              {t(
                "To dictate on the phone too, run this once on the computer and connect again:",
                "Abyste mohli na telefonu i diktovat, spusťte na počítači jednou tohle a připojte se znovu:",
              )}
            </p>
            <span>
              <code>{cure}</code>
              <CopyButton text={cure} />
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
          {via === "relay" && access.tailscale && (
            <Button size="small" tone="quiet" onPress={() => anew("tailscale")}>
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
export function useConnect({ access, onDone }: ConnectProps) {
  const [code, setCode] = useState<Pick<Props, "first" | "before">>();
  const [lacks, setLacks] = useState(false);
  const [problem, setProblem] = useState<unknown>();
  const close = () => {
    setCode(undefined);
    setLacks(false);
    void onDone();
  };
  const begin = async () => {
    setProblem(undefined);
    const now = await loadAccess();
    const way = usualWay(now);
    if (way === "tailscale" && !now.tailscale) return setLacks(true);
    setLacks(false);
    try {
      setCode({ first: await makeCode(now, way), before: now.devices });
    } catch (failure) {
      setProblem(failure);
    }
  };
  return {
    begin,
    problem,
    forget: () => setProblem(undefined),
    dialog: lacks ? (
      <GetTailscale onClose={close} onReady={begin} />
    ) : (
      code && <ShownCode access={access} {...code} onClose={close} />
    ),
  };
}
