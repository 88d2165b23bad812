import { Ellipsis } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { type CardOfTheDay, smallPictureUrl, useCardOfTheDay } from "../../bridge/boards";
import { createStore, useStore } from "../../bridge/store";
import { useWorkspace } from "../../bridge/workspace";
import { type Action, useActions } from "../../frame/action";
import { IconButton } from "../../components/Button";
import { Menu, type MenuItem } from "../../components/Menu";
import { counted, formatAgo, formatNumber, t, useMinuteTick } from "../../texts";
import { openBoard } from "../boards/navigation";
import { AssetsDialog, CountryDialog, TradingDialog } from "./DayDialogs";
import {
  type Quote,
  type FeedValue,
  type Trading,
  chooseNameDay,
  chooseTicker,
  chosenAssets,
  day,
  isCardShown,
  isInDollars,
  isFromToday,
  isTradingLinked,
  isTradingOff,
  loadDay,
  nameDayChoice,
  showCard,
  showTrading,
  tickerOf,
  tickerRow,
} from "./day";
import css from "./reception.module.css";

type Choice = "country" | "assets" | "trading";
const openDialog = createStore<Choice | undefined>(undefined);

const choices: Record<Choice, () => string> = {
  country: () => t("Country of the name day…", "Země svátků…"),
  assets: () => t("Coins and shares…", "Kryptoměny a akcie…"),
  trading: () => t("Trading of your ZelBot…", "Obchody vašeho ZelBota…"),
};
const open = (choice: Choice) => () => openDialog.set(choice);
const actions: Action[] = Object.entries(choices).map(([choice, label]) => ({
  id: `day-${choice}`,
  label,
  rare: true,
  run: open(choice as Choice),
}));

function money(amount: number, options: Intl.NumberFormatOptions = {}) {
  const digits = Math.abs(amount) >= 1000 ? 0 : Math.abs(amount) >= 1 ? 2 : 4;
  return formatNumber(amount, {
    minimumFractionDigits: Math.min(digits, 2),
    maximumFractionDigits: digits,
    ...options,
  });
}
const dollars = { style: "currency", currency: "USD", currencyDisplay: "narrowSymbol" } as const;

function Fact({ feedValue, children }: { feedValue: FeedValue<unknown>; children: ReactNode }) {
  const old = Date.now() / 1000 - feedValue.at >= 3600;
  return (
    <li>
      {children}
      {old && ` (${formatAgo(feedValue.at)})`}
    </li>
  );
}

function Price({ feedValue, inDollars }: { feedValue: FeedValue<Quote>; inDollars: boolean }) {
  const { symbol, price, changePercent } = feedValue.value;
  const percent = { style: "percent", signDisplay: "exceptZero", maximumFractionDigits: 1 } as const;
  return (
    <Fact feedValue={feedValue}>
      {symbol} <strong>{money(price ?? 0, inDollars ? dollars : {})}</strong>
      {changePercent !== null && ` ${formatNumber(changePercent / 100, percent)}`}
    </Fact>
  );
}

function TradingResult({ feedValue }: { feedValue: FeedValue<Trading> }) {
  const { netPnlUsd, equityUsd, trades, feesUsd, fundingUsd } = feedValue.value;
  const sum = (amount: number | null | undefined, words: (amount: string) => string) =>
    typeof amount === "number" && words(money(amount, dollars));
  const others = [
    typeof trades === "number" &&
      counted(trades, ["{0} trade", "{0} trades"], ["{0} obchod", "{0} obchody", "{0} obchodů"]),
    sum(equityUsd, (amount) => t("balance {0}", "zůstatek {0}", amount)),
    sum(feesUsd, (amount) => t("fees {0}", "poplatky {0}", amount)),
    sum(fundingUsd, (amount) => t("funding {0}", "financování {0}", amount)),
  ].filter(Boolean);
  return (
    <Fact feedValue={feedValue}>
      ZelBot{" "}
      {typeof netPnlUsd === "number" && <strong>{money(netPnlUsd, { ...dollars, signDisplay: "exceptZero" })}</strong>}
      {others.length > 0 && ` ${others.join(" · ")}`}
    </Fact>
  );
}

/** The card of the day, from one of the user's boards. */
function DailyCard({ board, card }: CardOfTheDay) {
  return (
    <button type="button" className={css.card} title={board.name} onClick={() => openBoard(board.id)}>
      {card.image && <img src={smallPictureUrl(card.image)} alt="" />}
      <span>{card.title || card.note || board.name}</span>
    </button>
  );
}

/** Facts about the current day in one line. Facts without data are omitted. */
export function DayLine() {
  const { nameDay, quotes, trading } = useStore(day);
  const settings = useWorkspace(({ settings }) => settings);
  const choice = useStore(openDialog);
  const card = useCardOfTheDay(isCardShown(settings));
  const [used, setUsed] = useState(false);
  useActions(actions);
  useMinuteTick();
  useEffect(() => {
    void loadDay();
    const timer = setInterval(() => void loadDay(), 60_000);
    return () => clearInterval(timer);
  }, []);

  const { country, off } = nameDayChoice(settings);
  const ticker = tickerRow(settings);
  const linked = isTradingLinked(settings);
  const hasPrices = ticker ? ticker.kind !== "none" : linked;
  const assetOf = (symbol: string) => ticker?.items.find((item) => item.symbol === symbol);
  const facts = [
    nameDay && !off && nameDay.value.country === country && isFromToday(nameDay) && (
      <Fact key="name day" feedValue={nameDay}>
        {!nameDay.value.holiday && `${t("Name day:", "Svátek:")} `}
        <strong>{nameDay.value.names}</strong>
      </Fact>
    ),
    ...(hasPrices ? quotes : []).map((feedValue) => {
      const asset = assetOf(feedValue.value.symbol);
      return <Price key={feedValue.value.symbol} feedValue={feedValue} inDollars={!asset || isInDollars(asset)} />;
    }),
    trading && linked && !isTradingOff(settings) && <TradingResult key="trading" feedValue={trading} />,
  ].filter(Boolean);

  const switchPrices = () => {
    const items = chosenAssets(settings);
    if (hasPrices) return chooseTicker({ kind: "none", items });
    return items.length > 0 ? chooseTicker(tickerOf(items)) : openDialog.set("assets");
  };
  const switches: MenuItem[] = [
    {
      label: t("Card of the day", "Karta dne"),
      checked: isCardShown(settings),
      onChoose: () => showCard(!isCardShown(settings)),
    },
    {
      label: t("Name day", "Svátek"),
      checked: country !== "" && !off,
      onChoose: () => (country ? chooseNameDay({ off: !off }) : openDialog.set("country")),
    },
    { label: t("Prices", "Ceny"), checked: hasPrices, onChoose: switchPrices },
  ];
  if (linked) {
    const shown = !isTradingOff(settings);
    switches.push({ label: "ZelBot", checked: shown, onChoose: () => showTrading(!shown) });
  }
  const close = () => openDialog.set(undefined);
  return (
    <>
      {(card || facts.length > 0 || used) && (
        <footer className={css.day} onClick={() => setUsed(true)}>
          {card && <DailyCard {...card} />}
          <ul role="list">{facts}</ul>
          <Menu
            placement="top-end"
            items={[
              ...switches,
              null,
              ...(Object.keys(choices) as Choice[])
                .filter((name) => name !== "trading" || linked)
                .map((name) => ({ label: choices[name](), onChoose: open(name) })),
            ]}
          >
            <IconButton size="small" icon={Ellipsis} label={t("What is shown here", "Co se tu zobrazuje")} />
          </Menu>
        </footer>
      )}
      {choice === "country" && <CountryDialog country={country} onClose={close} />}
      {choice === "assets" && <AssetsDialog assets={chosenAssets(settings)} onClose={close} />}
      {choice === "trading" && <TradingDialog linked={linked} onClose={close} />}
    </>
  );
}
