import { Check } from "lucide-react";
import { useRef, useState } from "react";
import { isChannel, keepsDrafts, setWriter, useChannels, usePromoter } from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../parts/Button";
import { Toggle } from "../../parts/Choice";
import { Select } from "../../parts/Menu";
import { NetworkSign } from "../../parts/NetworkSign";
import { Card, Entry, Page, Problem } from "../../parts/Page";
import { agentOption } from "../../parts/options";
import { useAttempt } from "../../parts/useAttempt";
import { counted, t } from "../../texts";
import { Hire } from "../gallery/Hire";
import css from "./channels.module.css";
import type { Found } from "./finding";

type Privacy = "public" | "unlisted" | "private";

export const privacies = (): { value: Privacy; label: string }[] => [
  { value: "public", label: t("Everybody", "Všichni") },
  { value: "unlisted", label: t("Anyone with the link", "Kdo má odkaz") },
  { value: "private", label: t("Only you", "Jen vy") },
];

interface Props {
  found: Found[];
  /** The accounts are connected again and keep their agents. */
  isAgain: boolean;
  onAccepted: (taken: Found[]) => void;
  onRefused: () => void;
}

/** Last step of connecting: shows whose accounts were found. Posts can go there only after the user confirms them. */
export function Who({ found, isAgain, onAccepted, onRefused }: Props) {
  const agents = useWorkspace(({ agents }) => agents);
  const usual = usePromoter();
  // A channel that is connected again can still publish without approval if it could before.
  const mayGoUnasked = useChannels().some(({ mode }) => mode === "auto") && isAgain;
  const [left, setLeft] = useState<Found[]>([]);
  const [writer, setWriterId] = useState(usual?.id ?? "");
  const hired = useRef<Promise<string | undefined>>(undefined);
  const [privacy, setPrivacy] = useState<Privacy>("public");
  const { busy, problem, attempt } = useAttempt();
  const taken = found.filter((one) => !left.includes(one));
  const hasVideos = !isAgain && taken.some(({ platform }) => platform === "youtube");

  const accept = () =>
    attempt(async () => {
      for (const one of left) await one.refuse();
      for (const one of taken) {
        const kept = await one.accept(hasVideos && one.platform === "youtube" ? privacy : undefined);
        if (!isAgain && isChannel(kept)) await setWriter(kept, writer || (await hired.current));
      }
      onAccepted(taken);
    });
  const refuse = async () => {
    for (const one of found) await one.refuse();
    onRefused();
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
            <Entry
              leading={<NetworkSign framed name={one.platform} />}
              title={one.name}
              detail={networkNames[one.platform]}
            >
              {found.length > 1 && (
                <Toggle
                  quiet
                  label={one.name}
                  checked={!left.includes(one)}
                  onChange={(on) => setLeft(on ? left.filter((other) => other !== one) : [...left, one])}
                />
              )}
            </Entry>
          </Card>
        ))}
      </div>
      {hasVideos && (
        <Select
          showLabel
          label={t("Who may see the videos", "Kdo smí videa vidět")}
          value={privacy}
          options={privacies()}
          onChange={setPrivacy}
        />
      )}
      {!isAgain &&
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
            why={t("Nobody writes for your channels yet.", "Pro vaše kanály ještě nikdo nepíše.")}
            fitting={["Mila"]}
            onHired={setWriterId}
            onHiring={(id) => (hired.current = id.catch(() => undefined))}
          />
        ))}
      {!mayGoUnasked && (
        <p className={css.promise}>
          {found.some(keepsDrafts)
            ? t(
                "E-mails wait for your approval and are then saved as drafts. You send them yourself.",
                "E-maily čekají na váš souhlas a pak leží připravené jako koncepty. Odesíláte je sami.",
              )
            : t("Each post waits for your approval.", "Každý příspěvek čeká na váš souhlas.")}
        </p>
      )}
      {problem !== undefined && <Problem problem={problem} />}
      <div className={css.buttons}>
        <Button tone="main" icon={Check} busy={busy} disabled={taken.length === 0} onPress={accept}>
          {taken.length > 1
            ? counted(
                taken.length,
                ["Yes, connect {0}", "Yes, connect {0}"],
                ["Ano, připojit {0}", "Ano, připojit {0}", "Ano, připojit {0}"],
              )
            : t("Yes, connect", "Ano, připojit")}
        </Button>
        <Button onPress={refuse}>{t("No, another account", "Ne, jiný účet")}</Button>
      </div>
    </Page>
  );
}
