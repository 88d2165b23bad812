import { useEffect } from "react";
import {
  type Channel,
  type ServiceAccount,
  acceptsPosts,
  useServiceAccounts,
  useChannels,
  useDefaultPromotionAgent,
} from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import type { ViewProps } from "../../frame/page";
import { navigate } from "../../frame/route";
import { Card, Page, Section } from "../../components/Page";
import { notify, report } from "../../components/Toast";
import { formatList, t, useMinuteTick } from "../../texts";
import { writeStored } from "../library/navigation";
import { Connect } from "./Connect";
import { ConnectedChannel } from "./ConnectedChannel";
import { removeUnconfirmed } from "./findAccounts";
import { ConnectionMethodList } from "./ConnectionMethodList";
import { ConfirmAccounts } from "./ConfirmAccounts";
import { type ConnectionMethod, channelMethods } from "./connectionMethods";

const openAllChannels = () => navigate("promotion", "channels");
const openMethod = ({ id }: ConnectionMethod) => navigate("promotion", "channels", id);

/**
 * Returns the existing connection: the account of the channel with this id, or the channel itself if it has none.
 * Otherwise, returns an account of the service that no channel uses, because the user has not confirmed it yet.
 */
function useExisting(
  method: ConnectionMethod | undefined,
  id: string | undefined,
): Channel | ServiceAccount | undefined {
  const channels = useChannels();
  const accounts = useServiceAccounts();
  const channel = channels.find((one) => one.id === id);
  const isUsed = (account: ServiceAccount) =>
    channels.some(({ credentials }) => credentials.connectionId === account.id);
  if (channel) return accounts.find((account) => account.id === channel.credentials.connectionId) ?? channel;
  return accounts.find((account) => account.service === method?.id && !isUsed(account));
}

/**
 * The connected channels and the services that could be connected. `#/promotion/channels/METHOD` connects a new
 * channel, `…/METHOD/CHANNEL` connects one again.
 */
export default function Channels({ rest: [methodId, id] }: ViewProps) {
  useMinuteTick();
  const channels = useChannels().filter(acceptsPosts);
  const helper = useDefaultPromotionAgent();
  const methods = channelMethods();
  const method = methods.find((one) => one.id === methodId);
  const existing = useExisting(method, id);
  const isList = !method;
  useEffect(() => {
    if (isList) void removeUnconfirmed().catch(report);
  }, [isList]);
  if (method)
    return (
      <Connect
        key={`${method.id} ${id}`}
        method={method}
        existing={existing}
        helper={helper}
        back={{ label: t("All channels", "Všechny kanály"), onPress: openAllChannels }}
      >
        {(found, onRejected) => (
          <ConfirmAccounts
            found={found}
            isReconnect={id !== undefined}
            onRejected={onRejected}
            onAccepted={(accepted) => {
              writeStored(`step:${method.id}`, "");
              const networks = new Set(accepted.map(({ platform }) => networkNames[platform] ?? method.name));
              notify(t("Connected: {0}", "Připojeno: {0}", formatList([...networks])));
              openAllChannels();
            }}
          />
        )}
      </Connect>
    );

  const isConnected = ({ platforms }: ConnectionMethod) =>
    platforms.every((platform) => channels.some((channel) => channel.platform === platform));
  const approvalNote = t("Nothing goes out until you approve it.", "Nic nevyjde, dokud to neschválíte.");
  if (channels.length === 0)
    return (
      <Page wide title={t("Where should your posts go?", "Kam mají vaše příspěvky chodit?")} lead={approvalNote}>
        <ConnectionMethodList methods={methods} onConnect={openMethod} />
      </Page>
    );
  return (
    <Page wide title={t("Channels", "Kanály")} lead={channels.every(({ mode }) => mode !== "auto") && approvalNote}>
      <Card>
        {channels.map((channel) => (
          <ConnectedChannel
            key={channel.id}
            channel={channel}
            onReconnect={() => {
              const channelMethod = methods.find(({ platforms }) => platforms.includes(channel.platform));
              if (channelMethod) navigate("promotion", "channels", channelMethod.id, channel.id);
            }}
          />
        ))}
      </Card>
      <Section title={t("Connect another", "Připojit další")}>
        <ConnectionMethodList
          methods={[...methods].sort((left, right) => Number(isConnected(left)) - Number(isConnected(right)))}
          onConnect={openMethod}
        />
      </Section>
    </Page>
  );
}
