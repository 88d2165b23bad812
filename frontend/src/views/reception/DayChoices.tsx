import { X } from "lucide-react";
import { useState } from "react";
import { Button, IconButton } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { ServiceLink } from "../../parts/ServiceLink";
import { Select } from "../../parts/Menu";
import { Card, Entry, Problem } from "../../parts/Page";
import { useAttempt } from "../../parts/useAttempt";
import { currentLanguage, t } from "../../texts";
import { countries } from "../../texts/countries";
import {
  type Asset,
  chooseNameDay,
  chooseTicker,
  linkTrading,
  mostAssets,
  readShare,
  tickerOf,
  unlinkTrading,
  usualCoins,
} from "./day";

interface Closing {
  onClose: () => void;
}

function useSaving(onClose: () => void) {
  const { busy, problem, attempt } = useAttempt();
  const save = (work: () => Promise<unknown>) => attempt(() => work().then(onClose));
  return { busy, save, problem: problem !== undefined && <Problem problem={problem} /> };
}

export function CountryDialog({ country, onClose }: Closing & { country: string }) {
  const { save, problem } = useSaving(onClose);
  const names = new Intl.DisplayNames([currentLanguage()], { type: "region" });
  const options = countries
    .map((code) => ({ value: code, label: names.of(code.toUpperCase()) ?? code }))
    .sort((left, right) => left.label.localeCompare(right.label, currentLanguage()));
  return (
    <Dialog title={t("Whose name days?", "Čí svátky?")} onClose={onClose}>
      <Select
        label={t("Country", "Země")}
        value={country}
        options={options}
        onChange={(chosen) => save(() => chooseNameDay({ country: chosen, off: false }))}
      />
      {problem}
    </Dialog>
  );
}

export function AssetsDialog({ assets, onClose }: Closing & { assets: Asset[] }) {
  const [chosen, setChosen] = useState(assets);
  const { busy, save, problem } = useSaving(onClose);
  const free = usualCoins.filter(({ id }) => !chosen.some((asset) => asset.id === id));
  const typed = (text: string) => {
    const share = readShare(text);
    return share ? [{ value: share.id, label: share.symbol, hint: t("Share", "Akcie") }] : [];
  };
  const add = (id: string) => {
    const asset = usualCoins.find((coin) => coin.id === id) ?? { id, symbol: id.slice(0, 12) };
    if (!chosen.some((one) => one.id === id)) setChosen([...chosen, asset]);
  };
  return (
    <Dialog
      title={t("Coins and shares", "Kryptoměny a akcie")}
      lead={t(
        "Up to four. Write a share as its exchange does, such as AAPL or CEZ.PR.",
        "Až čtyři. Akcii napište, jak ji vede burza, například AAPL nebo CEZ.PR.",
      )}
      onClose={onClose}
      onSubmit={() => save(() => chooseTicker(tickerOf(chosen)))}
      footer={
        <Button tone="main" type="submit" busy={busy}>
          {t("Save", "Uložit")}
        </Button>
      }
    >
      {chosen.length > 0 && (
        <Card>
          {chosen.map((asset) => (
            <Entry key={asset.id} title={asset.symbol}>
              <IconButton
                size="small"
                icon={X}
                label={t("Remove {0}", "Odebrat {0}", asset.symbol)}
                onPress={() => setChosen(chosen.filter((one) => one !== asset))}
              />
            </Entry>
          ))}
        </Card>
      )}
      {chosen.length < mostAssets && (
        <Select
          label={t("Add a coin or a share", "Přidat kryptoměnu nebo akcii")}
          value=""
          options={[
            { value: "", label: t("Add a coin or a share", "Přidat kryptoměnu nebo akcii") },
            ...free.map(({ id, symbol }) => ({ value: id, label: symbol })),
          ]}
          typed={typed}
          onChange={(id) => id && add(id)}
        />
      )}
      {problem}
    </Dialog>
  );
}

export const TradingDialog = ({ linked, onClose }: Closing & { linked: boolean }) => (
  <ServiceLink
    title={t("Trading of your ZelBot", "Obchody vašeho ZelBota")}
    lead={t(
      "Tavrel asks your ZelMail what the bot has won or lost today. It can only read.",
      "Tavrel se vašeho ZelMailu ptá, kolik bot dnes získal nebo ztratil. Umí jen číst.",
    )}
    addressLabel={t("Address of ZelMail", "Adresa ZelMailu")}
    tokenLabel={t("Read token of the ZelBot", "Token ZelBota pro čtení")}
    onConnect={linkTrading}
    onDisconnect={linked ? unlinkTrading : undefined}
    onClose={onClose}
  />
);
