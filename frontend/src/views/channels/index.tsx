import { useEffect } from "react";
import {
  type Channel,
  type ServiceAccount,
  takesPosts,
  useAccounts,
  useChannels,
  usePromoter,
} from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import type { ViewProps } from "../../frame/page";
import { go } from "../../frame/place";
import { Card, Page, Section } from "../../parts/Page";
import { notify, report } from "../../parts/Toast";
import { formatList, t, useMinute } from "../../texts";
import { remember } from "../library/places";
import { Connect } from "./Connect";
import { Connected } from "./Connected";
import { clearUp } from "./finding";
import { WayList } from "./WayList";
import { Who } from "./Who";
import { type Way, allWays } from "./ways";

const openAll = () => go("promotion", "channels");
const open = ({ id }: Way) => go("promotion", "channels", id);

/**
 * Returns the existing connection: the account of the channel with this id, or the channel itself if it has none.
 * Otherwise, returns an account of the service that no channel uses, because the user has not confirmed it yet.
 */
function useBefore(way: Way | undefined, id: string | undefined): Channel | ServiceAccount | undefined {
  const channels = useChannels();
  const accounts = useAccounts();
  const channel = channels.find((one) => one.id === id);
  const isUsed = (account: ServiceAccount) =>
    channels.some(({ credentials }) => credentials.connectionId === account.id);
  if (channel) return accounts.find((account) => account.id === channel.credentials.connectionId) ?? channel;
  return accounts.find((account) => account.service === way?.id && !isUsed(account));
}

/**
 * The connected channels and the services that could be connected. `#/promotion/channels/WAY` connects a new channel,
 * `…/WAY/CHANNEL` connects one again.
 */
export default function Channels({ rest: [wanted, id] }: ViewProps) {
  useMinute();
  const channels = useChannels().filter(takesPosts);
  const helper = usePromoter();
  const ways = allWays();
  const way = ways.find((one) => one.id === wanted);
  const before = useBefore(way, id);
  const isList = !way;
  useEffect(() => {
    if (isList) void clearUp().catch(report);
  }, [isList]);
  if (way)
    return (
      <Connect
        key={`${way.id} ${id}`}
        way={way}
        before={before}
        helper={helper}
        back={{ label: t("All channels", "Všechny kanály"), onPress: openAll }}
      >
        {(found, onRefused) => (
          <Who
            found={found}
            isAgain={id !== undefined}
            onRefused={onRefused}
            onAccepted={(taken) => {
              remember(`step:${way.id}`, "");
              const networks = new Set(taken.map(({ platform }) => networkNames[platform] ?? way.name));
              notify(t("Connected: {0}", "Připojeno: {0}", formatList([...networks])));
              openAll();
            }}
          />
        )}
      </Connect>
    );

  const isConnected = ({ platforms }: Way) =>
    platforms.every((platform) => channels.some((channel) => channel.platform === platform));
  const nothingUnasked = t("Nothing goes out until you approve it.", "Nic nevyjde, dokud to neschválíte.");
  if (channels.length === 0)
    return (
      <Page wide title={t("Where should your posts go?", "Kam mají vaše příspěvky chodit?")} lead={nothingUnasked}>
        <WayList ways={ways} onConnect={open} />
      </Page>
    );
  return (
    <Page wide title={t("Channels", "Kanály")} lead={channels.every(({ mode }) => mode !== "auto") && nothingUnasked}>
      <Card>
        {channels.map((channel) => (
          <Connected
            key={channel.id}
            channel={channel}
            onAgain={() => {
              const again = ways.find(({ platforms }) => platforms.includes(channel.platform));
              if (again) go("promotion", "channels", again.id, channel.id);
            }}
          />
        ))}
      </Card>
      <Section title={t("Connect another", "Připojit další")}>
        <WayList
          ways={[...ways].sort((left, right) => Number(isConnected(left)) - Number(isConnected(right)))}
          onConnect={open}
        />
      </Section>
    </Page>
  );
}
