import { Ellipsis } from "lucide-react";
import { useState } from "react";
import {
  type Channel,
  isPublishedManually,
  savesAsDraft,
  removeChannel,
  saveChannel,
  signInExpiry,
  testChannel,
  useServiceAccounts,
  writesFor,
} from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import { today } from "../../texts/days";
import { useWorkspace } from "../../bridge/workspace";
import { Badge } from "../../components/Badge";
import { Button, IconButton } from "../../components/Button";
import { Menu } from "../../components/Menu";
import { NetworkIcon } from "../../components/NetworkIcon";
import { CardRow, Problem } from "../../components/Page";
import { RemoveDialog } from "../../components/RemoveDialog";
import { notify } from "../../components/Toast";
import { formatDay, truncate, t } from "../../texts";
import { Settings } from "./Settings";

const week = 7 * 86_400;

function describeApproval(channel: Channel): string {
  const network = networkNames[channel.platform]!;
  if (savesAsDraft(channel))
    return t("Ready as drafts in {0}, you send them", "Koncepty v {0}, odesíláte je vy", network);
  if (isPublishedManually(channel)) return t("You press Send yourself", "Odesíláte sami");
  if (channel.mode === "auto") return t("Goes out without asking you", "Zveřejňuje se bez ptaní");
  return t("you approve", "schvalujete vy");
}

interface Props {
  channel: Channel;
  /** Opens the sign-in. */
  onReconnect: () => void;
}

/** A connected channel in a list. Badges only mark what needs attention. */
export function ConnectedChannel({ channel, onReconnect }: Props) {
  const writer = useWorkspace(({ agents }) => agents.find((agent) => writesFor(agent, [channel])));
  const end = signInExpiry(channel, useServiceAccounts());
  const [problem, setProblem] = useState<unknown>();
  const [open, setOpen] = useState<"settings" | "remove">();
  const isSignedOut = end === 0;
  const expiresSoon = end !== undefined && end * 1000 - Date.now() < week * 1000;
  const test = async () => {
    setProblem(undefined);
    try {
      notify(t("It works: {0}", "Funguje to: {0}", await testChannel(channel.id)));
    } catch (failure) {
      setProblem(failure);
    }
  };
  const again = (
    <Button size="small" onPress={onReconnect}>
      {t("Sign in again", "Znovu přihlásit")}
    </Button>
  );
  return (
    <div>
      <CardRow
        leading={<NetworkIcon framed name={channel.platform} />}
        title={<span className="two-lines">{channel.name}</span>}
        detail={[
          networkNames[channel.platform],
          writer ? t("{0} writes", "píše {0}", truncate(writer.name)) : t("nobody writes", "nikdo nepíše"),
          describeApproval(channel),
        ].join(" · ")}
      >
        {!channel.enabled && <Badge>{t("Paused", "Pozastaven")}</Badge>}
        {isSignedOut && <Badge tone="bad">{t("Signed out", "Odhlášeno")}</Badge>}
        {expiresSoon && !isSignedOut && (
          <Badge tone="warn">{t("until {0}", "do: {0}", formatDay(today(new Date(end * 1000))))}</Badge>
        )}
        {expiresSoon && again}
        <Menu
          placement="bottom-end"
          items={[
            { label: t("Settings", "Nastavení"), onChoose: () => setOpen("settings") },
            { label: t("Test it", "Vyzkoušet"), onChoose: test },
            // A sign-in can also end without a known date, for example when the user changes their password.
            ...(expiresSoon || isPublishedManually(channel)
              ? []
              : [{ label: t("Sign in again", "Znovu přihlásit"), onChoose: onReconnect }]),
            ...(isSignedOut
              ? []
              : [
                  {
                    label: channel.enabled ? t("Pause", "Pozastavit") : t("Go on", "Pokračovat"),
                    onChoose: () => saveChannel({ ...channel, enabled: !channel.enabled }),
                  },
                ]),
            { label: t("Remove", "Odebrat"), danger: true, onChoose: () => setOpen("remove") },
          ]}
        >
          <IconButton icon={Ellipsis} label={t("More about {0}", "Další: {0}", channel.name)} />
        </Menu>
      </CardRow>
      {problem !== undefined && (
        <>
          <Problem problem={problem} />
          {!expiresSoon && again}
        </>
      )}
      {open === "settings" && <Settings channel={channel} onClose={() => setOpen(undefined)} />}
      {open === "remove" && (
        <RemoveDialog
          name={channel.name}
          lead={t(
            "Published posts stay where they are. Posts that are still waiting won't go out.",
            "Co vyšlo, tam zůstane. Příspěvky, které ještě čekají, už nevyjdou.",
          )}
          onRemove={() => removeChannel(channel.id)}
          onClose={() => setOpen(undefined)}
        />
      )}
    </div>
  );
}
