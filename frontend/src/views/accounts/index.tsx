import { MoreHorizontal, Pencil, Plus, RefreshCw, Trash2 } from "lucide-react";
import { useEffect, useState } from "react";
import { BackendError, call } from "../../bridge/call";
import { reportsUsage, useObservation } from "../../bridge/limits";
import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, removeRecord } from "../../bridge/workspace";
import { Badge } from "../../components/Badge";
import { Button, IconButton } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { EmptyState } from "../../components/EmptyState";
import { Initial } from "../../components/Initial";
import { Menu } from "../../components/Menu";
import { Card, CardRow, Page } from "../../components/Page";
import { notify } from "../../components/Toast";
import { RemoveDialog } from "../../components/RemoveDialog";
import { counted, formatAgo, formatList, t, useMinuteTick } from "../../texts";
import { explain } from "../../texts/problems";
import { Connect } from "./Connect";
import { EditAccount } from "./EditAccount";
import { ProgramDialog } from "./ProgramDialog";
import { AccountUsage } from "./AccountUsage";
import { Routing } from "./Routing";
import { SignIn } from "./SignIn";
import { programName } from "./agentPrograms";
import { checkAccount, isSignedOut, programs, serviceNames } from "./connectAccount";
import { takesAnyModel } from "./models";

const kindOf = (account: Account) => (account.method === "acp" ? programName(account) : kindOfProvider(account));

const kindOfProvider = ({ method, provider }: Account) =>
  programs.find((program) => program.method === method)?.detail() ?? serviceNames()[provider] ?? provider;

const listsNothing = (account: Account) => methodOf(account).service && takesAnyModel(account);

function State({ account, expired }: { account: Account; expired: boolean }) {
  if (expired) return <Badge tone="warn">{t("sign-in expired", "přihlášení skončilo")}</Badge>;
  if (account.status === "connected" && listsNothing(account))
    return <Badge tone="warn">{t("lists no models", "neuvádí modely")}</Badge>;
  if (account.status === "connected") return <Badge tone="good">{t("connected", "připojeno")}</Badge>;
  return <Badge tone="warn">{t("not connected", "nepřipojeno")}</Badge>;
}

function detail(account: Account): string {
  const models = account.models?.length ?? 0;
  const parts = [account.identityEmail, kindOf(account)];
  if (methodOf(account).login && account.profile === "isolated")
    parts.push(t("with its own sign-in", "s vlastním přihlášením"));
  if (account.status === "connected") {
    if (listsNothing(account))
      parts.push(
        t(
          "It responds, but lists no models. If the address is right, type the model's name where you choose the model.",
          "Odpovídá, ale neuvádí své modely. Pokud je adresa správně, napište název tam, kde model vybíráte.",
        ),
      );
    if (methodOf(account).local && models === 0)
      parts.push(t("It has no models yet. Download one with Ollama.", "Zatím nemá žádný model. Stáhněte ho v Ollamě."));
    if (models > 0) parts.push(counted(models, ["{0} model", "{0} models"], ["{0} model", "{0} modely", "{0} modelů"]));
    if (account.remoteModels?.length)
      parts.push(
        t(
          "at Ollama, not on this computer: {0}",
          "u Ollamy, ne na tomto počítači: {0}",
          formatList(account.remoteModels),
        ),
      );
    if (account.lastSuccess) parts.push(t("checked {0}", "ověřeno {0}", formatAgo(account.lastSuccess)));
  } else if (account.diagnostics) parts.push(explain(account.diagnostics));
  return parts.filter(Boolean).join(" · ");
}

/** Checks a local AI without models again when the user returns, since they may have downloaded one. */
function useRecheckWithoutModels(account: Account) {
  const { id, models, status } = account;
  const waits = methodOf(account).local && status === "connected" && !models?.length;
  useEffect(() => {
    if (!waits) return;
    const look = () => void checkAccount(id).catch(() => undefined);
    look();
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [id, waits]);
}

type OpenDialog = { what: "edit" | "remove" | "sign-in"; id: string };

function AccountRow({ account, onOpen }: { account: Account; onOpen: (open: OpenDialog) => void }) {
  useMinuteTick();
  useRecheckWithoutModels(account);
  const { id, alias, method, status } = account;
  const observed = useObservation(account);
  // Only for accounts that report their sign-in: for others, only a check can tell that they work again. An account
  // that has never connected can't have expired.
  const expired = observed?.authStatus === "expired" && !!reportsUsage(account) && !!account.lastSuccess;
  const verify = async () => {
    if (await isSignedOut(account)) return onOpen({ what: "sign-in", id });
    const checked = await checkAccount(id);
    if (checked.status === "connected") notify(t("{0} is responding", "{0} odpovídá", alias));
    else if (methodOf({ method }).signin) onOpen({ what: "sign-in", id });
    else if (methodOf({ method }).key) onOpen({ what: "edit", id });
    else throw new BackendError(checked.diagnostics ?? t("{0} didn't respond.", "{0} neodpovídá.", alias));
  };
  return (
    <div>
      <CardRow
        leading={<Initial name={alias} />}
        title={<span className="two-lines">{alias}</span>}
        detail={detail(account)}
      >
        {observed?.plan && <Badge>{observed.plan[0]!.toUpperCase() + observed.plan.slice(1)}</Badge>}
        <State account={account} expired={expired} />
        {expired && status === "connected" && (
          <Button size="small" tone="main" onPress={() => onOpen({ what: "sign-in", id })}>
            {t("Sign in", "Přihlásit")}
          </Button>
        )}
        {status !== "connected" && (
          <Button size="small" tone="main" onPress={verify}>
            {t("Connect", "Připojit")}
          </Button>
        )}
        <Menu
          placement="bottom-end"
          items={[
            { label: t("Check the connection", "Ověřit připojení"), icon: RefreshCw, onChoose: verify },
            { label: t("Edit", "Upravit"), icon: Pencil, onChoose: () => onOpen({ what: "edit", id }) },
            null,
            {
              label: t("Remove", "Odebrat"),
              icon: Trash2,
              danger: true,
              onChoose: () => onOpen({ what: "remove", id }),
            },
          ]}
        >
          <IconButton icon={MoreHorizontal} label={t("More for {0}", "Další možnosti: {0}", alias)} />
        </Menu>
      </CardRow>
      <AccountUsage account={account} />
    </div>
  );
}

export default function Accounts() {
  const accounts = useWorkspace(({ accounts }) => accounts);
  const silentShell = useAsync(() => call("silent_shell"), []).value;
  const [adding, setAdding] = useState(false);
  const [open, setOpen] = useState<OpenDialog>();
  const close = () => setOpen(undefined);
  const account = accounts.find(({ id }) => id === open?.id);
  const add = (
    <Button icon={Plus} tone="main" onPress={() => setAdding(true)}>
      {t("Add an account", "Přidat účet")}
    </Button>
  );
  return (
    <>
      {accounts.length === 0 ? (
        <EmptyState title={t("No AI yet", "Zatím žádná AI")} action={add}>
          {t(
            "An account lets an AI work for you: a subscription you already pay for, a key, or a model on this computer.",
            "Účet dovolí AI pracovat pro vás: předplatné, které už platíte, klíč, nebo model na tomto počítači.",
          )}
        </EmptyState>
      ) : (
        <Page
          title={t("Accounts & Providers", "Účty a poskytovatelé")}
          lead={t("The AIs that work for you.", "AI, které pro vás pracují.")}
          actions={add}
        >
          <Card>
            {accounts.map((one) => (
              <AccountRow key={one.id} account={one} onOpen={setOpen} />
            ))}
            {silentShell && (
              <CardRow
                title={t(
                  "Agents may be missing the settings of your terminal",
                  "Agentům může chybět, co máte nastavené pro terminál",
                )}
                detail={t(
                  "Tavrel couldn't get them from {0}. If you start Tavrel from a terminal, agents have them.",
                  "{0} to Tavrelu nesdělil. Když Tavrel spustíte z terminálu, budou to mít.",
                  silentShell,
                )}
              />
            )}
          </Card>
          <Routing accounts={accounts} />
        </Page>
      )}
      {adding && (
        <Dialog wide title={t("Add an account", "Přidat účet")} onClose={() => setAdding(false)}>
          <Connect another onConnected={() => setAdding(false)} />
        </Dialog>
      )}
      {account && open?.what === "sign-in" && <SignIn account={account} onClose={close} />}
      {account &&
        open?.what === "edit" &&
        (account.method === "acp" ? (
          <ProgramDialog account={account} onClose={close} />
        ) : (
          <EditAccount account={account} onClose={close} />
        ))}
      {account && open?.what === "remove" && (
        <RemoveDialog
          onRemove={() => removeRecord("accounts", account.id)}
          name={account.alias}
          lead={t(
            "Chats it has answered are kept. Its key is deleted.",
            "Chaty, ve kterých odpovídal, zůstanou. Jeho klíč se smaže.",
          )}
          onClose={close}
        />
      )}
    </>
  );
}
