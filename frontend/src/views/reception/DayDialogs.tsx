import { X } from "lucide-react";
import { useState } from "react";
import { Button, IconButton } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { ConnectServiceDialog } from "../../components/ConnectServiceDialog";
import { Select } from "../../components/Menu";
import { Card, CardRow, Problem } from "../../components/Page";
import { useAttempt } from "../../components/useAttempt";
import { currentLanguage, t } from "../../texts";
import { nameDayCountries } from "../../texts/nameDayCountries";
import {
  type Asset,
  chooseNameDay,
  chooseTicker,
  linkTrading,
  maxAssets,
  parseShare,
  tickerOf,
  unlinkTrading,
  usualCoins,
} from "./day";

interface DialogProps {
  onClose: () => void;
}

function useSaving(onClose: () => void) {
  const { busy, problem, attempt } = useAttempt();
  const save = (work: () => Promise<unknown>) => attempt(() => work().then(onClose));
  return { busy, save, problem: problem !== undefined && <Problem problem={problem} /> };
}

export function CountryDialog({ country, onClose }: DialogProps & { country: string }) {
  const { save, problem } = useSaving(onClose);
  const names = new Intl.DisplayNames([currentLanguage()], { type: "region" });
  const options = nameDayCountries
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

export function AssetsDialog({ assets, onClose }: DialogProps & { assets: Asset[] }) {
  const [chosen, setChosen] = useState(assets);
  const { busy, save, problem } = useSaving(onClose);
  const free = usualCoins.filter(({ id }) => !chosen.some((asset) => asset.id === id));
  const createOptions = (text: string) => {
    const share = parseShare(text);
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
            <CardRow key={asset.id} title={asset.symbol}>
              <IconButton
                size="small"
                icon={X}
                label={t("Remove {0}", "Odebrat {0}", asset.symbol)}
                onPress={() => setChosen(chosen.filter((one) => one !== asset))}
              />
            </CardRow>
          ))}
        </Card>
      )}
      {chosen.length < maxAssets && (
        <Select
          label={t("Add a coin or a share", "Přidat kryptoměnu nebo akcii")}
          value=""
          options={[
            { value: "", label: t("Add a coin or a share", "Přidat kryptoměnu nebo akcii") },
            ...free.map(({ id, symbol }) => ({ value: id, label: symbol })),
          ]}
          createOptions={createOptions}
          onChange={(id) => id && add(id)}
        />
      )}
      {problem}
    </Dialog>
  );
}

export const TradingDialog = ({ linked, onClose }: DialogProps & { linked: boolean }) => (
  <ConnectServiceDialog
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
