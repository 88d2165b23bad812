import { KeyRound, MoreHorizontal, Plus, Smartphone, Tablet } from "lucide-react";
import { useEffect, useState } from "react";
import { useAsync } from "../../bridge/useAsync";
import { Button, IconButton } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { EmptyState } from "../../components/EmptyState";
import { Menu } from "../../components/Menu";
import { Card, CardRow, Page, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { notify } from "../../components/Toast";
import { t, useMinuteTick } from "../../texts";
import { usePairingDialog } from "./PairingDialog";
import css from "./phone.module.css";
import {
  type Access,
  type Phone,
  reconnectRelay,
  factsOf,
  resetKeys,
  kindOf,
  setAccess,
  loadAccess,
  revokePhone,
} from "./phones";

function PhoneLine({ phone, onChange }: { phone: Phone; onChange: () => Promise<unknown> }) {
  const kind = kindOf(phone);
  // No confirmation: a user who has lost a phone is in a hurry, and connecting it again takes ten seconds.
  const remove = async () => {
    await revokePhone(phone.id);
    await onChange();
    notify(t("{0} can't get in any more", "{0} se už nedostane dovnitř", kind));
  };
  return (
    <CardRow
      leading={
        <span className={css.icon}>{kind === "iPad" ? <Tablet aria-hidden /> : <Smartphone aria-hidden />}</span>
      }
      title={kind}
      detail={factsOf(phone)}
    >
      <Button size="small" onPress={remove}>
        {t("Remove", "Odebrat")}
      </Button>
    </CardRow>
  );
}

function NewKeysDialog({ access, onClose }: { access: Access; onClose: () => Promise<unknown> }) {
  return (
    <Dialog
      title={t("New keys for every phone?", "Nové klíče pro všechny telefony?")}
      lead={t(
        "All phones are shut out at once, and each has to be connected again.",
        "Všechny telefony se hned odpojí a každý bude potřeba připojit znovu.",
      )}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="danger" onPress={() => resetKeys(access).then(onClose)}>
            {t("Make new keys", "Vytvořit nové klíče")}
          </Button>
        </>
      }
    />
  );
}

interface ConnectionProblemProps {
  access: Access;
  problem: unknown;
  onRetry: () => Promise<unknown>;
}

/** Explains why phones can't connect, and offers a way to solve it. */
function ConnectionProblem({ access: { enabled, relay }, problem, onRetry }: ConnectionProblemProps) {
  if (problem !== undefined) {
    const isTaken = /\bPort \d+ is in use/.test(String(problem));
    const tryOtherPort = () => setAccess(true, 20_000 + Math.floor(Math.random() * 20_000)).then(onRetry);
    return isTaken ? (
      <Problem problem={problem} retry={t("Try another way", "Zkusit to jinudy")} onRetry={tryOtherPort} />
    ) : (
      <Problem problem={problem} onRetry={onRetry} />
    );
  }
  if (!enabled || !relay?.enabled || relay.status.connected || !relay.status.error) return null;
  return (
    <Problem
      problem={t(
        "Tavrel's connection can't be reached, so phones don't get through. Is this computer online?",
        "Spojení Tavrelu není dostupné, takže se telefony nedostanou dál. Je počítač připojený k internetu?",
      )}
      onRetry={() => reconnectRelay().then(onRetry)}
    />
  );
}

interface PhonesProps {
  access: Access;
  reload: () => Promise<void>;
}

function Phones({ access, reload }: PhonesProps) {
  const [showsNewKeys, setShowsNewKeys] = useState(false);
  const [problem, setProblem] = useState<unknown>();
  const connect = usePairingDialog({ access, onDone: reload });
  const { enabled, devices } = access;
  const button = (
    <Button tone="main" icon={Plus} onPress={connect.begin}>
      {t("Connect a phone", "Připojit telefon")}
    </Button>
  );
  const again = async () => {
    setProblem(undefined);
    connect.clearProblem();
    await reload();
  };
  const connectionProblem = (
    <ConnectionProblem
      access={access}
      problem={connect.problem ?? problem ?? access.problem ?? undefined}
      onRetry={connect.problem === undefined ? again : connect.begin}
    />
  );
  if (devices.length === 0)
    return (
      <div className={css.first}>
        <EmptyState title={t("Your agents, in your pocket", "Vaši agenti v kapse")} action={button}>
          {t(
            "See what they do, answer them and give them work from anywhere. Only phones that you connect here get in.",
            "Sledujte, co dělají, odpovídejte jim a zadávejte práci odkudkoli. Dovnitř se dostanou jen telefony, které tu připojíte.",
          )}
        </EmptyState>
        {connect.problem !== undefined && <div className={css.problem}>{connectionProblem}</div>}
        {connect.dialog}
      </div>
    );
  const byLastSeen = [...devices].sort((left, right) => (right.lastSeen ?? 0) - (left.lastSeen ?? 0));
  return (
    <Page
      title={t("Phone", "Telefon")}
      lead={t(
        "Your agents answer there while this computer is awake and Tavrel is open.",
        "Agenti tam odpovídají, dokud je počítač vzhůru a Tavrel otevřený.",
      )}
      actions={enabled && button}
    >
      <div className={css.phones}>
        {connectionProblem}
        <Card>
          <CardRow
            title={t("Let these phones in", "Pouštět tyhle telefony dovnitř")}
            detail={
              enabled
                ? t(
                    "Encrypted from the phone to this computer. Nobody in between can read it.",
                    "Zašifrované od telefonu až k počítači. Nikdo po cestě nic nepřečte.",
                  )
                : t("They can't get in now, but stay on the list.", "Teď se dovnitř nedostanou. Na seznamu zůstávají.")
            }
          >
            <Toggle
              hideLabel
              label={t("Let these phones in", "Pouštět tyhle telefony dovnitř")}
              checked={enabled}
              onChange={(on) => setAccess(on).then(again, setProblem)}
            />
            <Menu
              placement="bottom-end"
              items={[
                {
                  label: t("New keys: every phone has to connect again", "Nové klíče: každý telefon se připojí znovu"),
                  icon: KeyRound,
                  onChoose: () => setShowsNewKeys(true),
                },
              ]}
            >
              <IconButton
                icon={MoreHorizontal}
                label={t("More for {0}", "Další možnosti: {0}", t("Phone", "Telefon"))}
              />
            </Menu>
          </CardRow>
          {byLastSeen.map((phone) => (
            <PhoneLine key={phone.id} phone={phone} onChange={reload} />
          ))}
        </Card>
      </div>
      {showsNewKeys && <NewKeysDialog access={access} onClose={() => reload().then(() => setShowsNewKeys(false))} />}
      {connect.dialog}
    </Page>
  );
}

/** The phones that can connect to this computer. */
export default function PhonePage() {
  useMinuteTick();
  const { value, problem, reload } = useAsync(loadAccess, []);
  // Phones can connect and disconnect while the page is open.
  useEffect(() => {
    const timer = setInterval(() => void reload(), 15_000);
    return () => clearInterval(timer);
  }, []);
  if (value) return <Phones access={value} reload={reload} />;
  return problem === undefined ? (
    <BusyIndicator label={t("Looking for your phones…", "Hledají se vaše telefony…")} />
  ) : (
    <Problem problem={problem} onRetry={reload} />
  );
}
