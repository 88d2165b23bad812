import { Check } from "lucide-react";
import { useRef, useState } from "react";
import { isChannel, savesAsDraft, setWriter, useChannels, useDefaultPromotionAgent } from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Select } from "../../components/Menu";
import { NetworkIcon } from "../../components/NetworkIcon";
import { Card, CardRow, Page, Problem } from "../../components/Page";
import { agentOption } from "../../components/options";
import { useAttempt } from "../../components/useAttempt";
import { counted, t } from "../../texts";
import { Hire } from "../gallery/Hire";
import css from "./channels.module.css";
import type { FoundAccount } from "./findAccounts";

type Privacy = "public" | "unlisted" | "private";

export const privacyOptions = (): { value: Privacy; label: string }[] => [
  { value: "public", label: t("Everybody", "Všichni") },
  { value: "unlisted", label: t("Anyone with the link", "Kdo má odkaz") },
  { value: "private", label: t("Only you", "Jen vy") },
];

interface Props {
  found: FoundAccount[];
  /** The accounts are connected again and keep their agents. */
  isReconnect: boolean;
  onAccepted: (selected: FoundAccount[]) => void;
  onRejected: () => void;
}

/** Last step of connecting: shows whose accounts were found. Posts can go there only after the user confirms them. */
export function ConfirmAccounts({ found, isReconnect, onAccepted, onRejected }: Props) {
  const agents = useWorkspace(({ agents }) => agents);
  const defaultWriter = useDefaultPromotionAgent();
  // A channel that is connected again can still publish without approval if it could before.
  const canPublishUnasked = useChannels().some(({ mode }) => mode === "auto") && isReconnect;
  const [deselected, setDeselected] = useState<FoundAccount[]>([]);
  const [writer, setWriterId] = useState(defaultWriter?.id ?? "");
  const hiredWriter = useRef<Promise<string | undefined>>(undefined);
  const [privacy, setPrivacy] = useState<Privacy>("public");
  const { busy, problem, attempt } = useAttempt();
  const selected = found.filter((one) => !deselected.includes(one));
  const hasVideos = !isReconnect && selected.some(({ platform }) => platform === "youtube");

  const accept = () =>
    attempt(async () => {
      for (const one of deselected) await one.reject();
      for (const one of selected) {
        const account = await one.accept(hasVideos && one.platform === "youtube" ? privacy : undefined);
        if (!isReconnect && isChannel(account)) await setWriter(account, writer || (await hiredWriter.current));
      }
      onAccepted(selected);
    });
  const reject = async () => {
    for (const one of found) await one.reject();
    onRejected();
  };
  return (
    <Page
      title={t("Is this you?", "Jste to vy?")}
      lead={t(
        "Tavrel has asked whose account this is. Nothing was posted.",
        "Tavrel se zeptal, čí je to účet. Nic nezveřejnil.",
      )}
    >
      <div className={css.found}>
        {found.map((one) => (
          <Card key={`${one.platform} ${one.name}`}>
            <CardRow
              leading={<NetworkIcon framed name={one.platform} />}
              title={one.name}
              detail={networkNames[one.platform]}
            >
              {found.length > 1 && (
                <Toggle
                  hideLabel
                  label={one.name}
                  checked={!deselected.includes(one)}
                  onChange={(on) =>
                    setDeselected(on ? deselected.filter((other) => other !== one) : [...deselected, one])
                  }
                />
              )}
            </CardRow>
          </Card>
        ))}
      </div>
      {hasVideos && (
        <Select
          showLabel
          label={t("Who may see the videos", "Kdo smí videa vidět")}
          value={privacy}
          options={privacyOptions()}
          onChange={setPrivacy}
        />
      )}
      {!isReconnect &&
        (agents.length > 0 ? (
          <Select
            showLabel
            label={t("Posts are written by", "Příspěvky píše")}
            value={writer}
            options={agents.map(agentOption)}
            onChange={setWriterId}
          />
        ) : (
          <Hire
            reason={t("Nobody writes for your channels yet.", "Pro vaše kanály ještě nikdo nepíše.")}
            suitable={["Mila"]}
            onHired={setWriterId}
            onHiring={(id) => (hiredWriter.current = id.catch(() => undefined))}
          />
        ))}
      {!canPublishUnasked && (
        <p className={css.promise}>
          {found.some(savesAsDraft)
            ? t(
                "E-mails wait for your approval and are then saved as drafts. You send them yourself.",
                "E-maily čekají na váš souhlas a pak leží připravené jako koncepty. Odesíláte je sami.",
              )
            : t("Each post waits for your approval.", "Každý příspěvek čeká na váš souhlas.")}
        </p>
      )}
      {problem !== undefined && <Problem problem={problem} />}
      <div className={css.buttons}>
        <Button tone="main" icon={Check} busy={busy} disabled={selected.length === 0} onPress={accept}>
          {selected.length > 1
            ? counted(
                selected.length,
                ["Yes, connect {0}", "Yes, connect {0}"],
                ["Ano, připojit {0}", "Ano, připojit {0}", "Ano, připojit {0}"],
              )
            : t("Yes, connect", "Ano, připojit")}
        </Button>
        <Button onPress={reject}>{t("No, another account", "Ne, jiný účet")}</Button>
      </div>
    </Page>
  );
}
