import { act } from "../../bridge/boards";
import { call } from "../../bridge/call";
import type { Setting } from "../../bridge/records";
import { createStore } from "../../bridge/store";
import { saveRecord, workspace } from "../../bridge/workspace";
import { currentLanguage } from "../../texts";
import { firstCountry } from "../../texts/countries";
import { today } from "../../texts/days";

/** Of a coin or a share. */
export interface Quote {
  symbol: string;
  price: number | null;
  changePercent: number | null;
}
interface NameDay {
  names: string;
  holiday: boolean;
  country: string;
}

interface Fed {
  stale?: true;
  error?: string;
}
/** What a ZelBot made on that day, in dollars. */
export interface Trading {
  date?: string;
  netPnlUsd?: number | null;
  feesUsd?: number | null;
  fundingUsd?: number | null;
  equityUsd?: number | null;
  trades?: number | null;
}
export interface DayAnswer {
  nameDay: Partial<NameDay> & Fed;
  prices: { coins?: Quote[] } & Fed;
  zelbot: Trading & Fed;
  userName: string | null;
  at: number;
}

declare module "../../bridge/commands" {
  interface Results {
    dashboard_feeds: DayAnswer;
  }
}

/** What a service said last, and when. */
export interface Said<Value> {
  value: Value;
  at: number;
}
export interface Day {
  nameDay?: Said<NameDay>;
  quotes: Said<Quote>[];
  trading?: Said<Trading>;
  /** As this computer calls the person; null where that is no name. */
  userName?: string | null;
}

/** A service that is silent, or answers without what was asked for, leaves what it said before. */
export function withAnswer(day: Day, { nameDay, prices, zelbot, userName, at }: DayAnswer): Day {
  const latest = <Value>(value: Value | undefined, { stale }: Fed, before?: Said<Value>) =>
    value === undefined || (stale && before) ? before : { value, at };
  const quote = (coin: Quote) =>
    latest(
      coin.price === null ? undefined : coin,
      prices,
      day.quotes.find(({ value }) => value.symbol === coin.symbol),
    );
  return {
    nameDay: latest(nameDay.names === undefined ? undefined : (nameDay as NameDay), nameDay, day.nameDay),
    quotes: prices.coins?.map(quote).filter((said) => said !== undefined) ?? day.quotes,
    trading: latest(zelbot.date === undefined ? undefined : (zelbot as Trading), zelbot, day.trading),
    userName,
  };
}

export const day = createStore<Day>({ quotes: [] });

const row = (settings: readonly Setting[], id: string) => settings.find((setting) => setting.id === id);
const stored = (id: string): Setting => row(workspace.get().settings, id) ?? { id };

// Who is greeted

const profile = "profile";
export const chosenName = (settings: readonly Setting[]) => String(row(settings, profile)?.name ?? "");
export const chooseName = (name: string) => saveRecord("settings", { ...stored(profile), name });

// The name day

interface NameDayRow {
  country?: string;
  off?: boolean;
}

export function nameDayChoice(settings: readonly Setting[]): { country: string; off: boolean } {
  const { country, off = false } = (row(settings, "name-day") ?? {}) as NameDayRow;
  return { country: country ?? firstCountry(currentLanguage(), navigator.language), off };
}

/** Yesterday's names are nobody's any more, also where no others have come. */
export const isOfToday = ({ at }: Said<NameDay>, now = new Date()) => today(new Date(at * 1000)) === today(now);

// Coins and shares

export interface Asset {
  id: string;
  symbol: string;
}

/** By the names of the service for coins, and of the exchange, which knows shares as well. */
const coins: [name: string, coin: string, exchange: string][] = [
  ["Bitcoin", "bitcoin", "BTC-USD"],
  ["Ethereum", "ethereum", "ETH-USD"],
  ["Solana", "solana", "SOL-USD"],
  ["XRP", "ripple", "XRP-USD"],
  ["BNB", "binancecoin", "BNB-USD"],
  ["Cardano", "cardano", "ADA-USD"],
  ["Dogecoin", "dogecoin", "DOGE-USD"],
  ["Litecoin", "litecoin", "LTC-USD"],
  ["TRUMP", "official-trump", "TRUMP35336-USD"],
];
export const usualCoins: Asset[] = coins.map(([symbol, id]) => ({ id, symbol }));

export const mostAssets = 4;

/** A share as the exchange writes it, such as AAPL or CEZ.PR. */
export const readShare = (text: string): Asset | undefined =>
  /^[A-Za-z0-9\-_.=^]{1,40}$/.test(text) ? { id: text.toUpperCase(), symbol: text.toUpperCase() } : undefined;

/** Together with shares, coins are asked for at the exchange. */
export function tickerOf(assets: readonly Asset[]): { kind: string; items: Asset[] } {
  const isCoin = ({ id }: Asset) => id === id.toLowerCase();
  if (assets.length === 0) return { kind: "none", items: [] };
  if (assets.every(isCoin)) return { kind: "crypto", items: [...assets] };
  const atExchange = (asset: Asset) => ({
    ...asset,
    id: coins.find(([, coin]) => coin === asset.id)?.[2] ?? asset.id,
  });
  return { kind: "stocks", items: assets.map(atExchange) };
}

/** The exchange's own currency is not always the dollar. */
export const isInDollars = ({ id }: Asset) => !/[.=^]/.test(id);

interface Ticker {
  kind: string;
  items: Asset[];
}
/** None where the back end chooses. */
export function tickerRow(settings: readonly Setting[]): Ticker | undefined {
  const ticker = row(settings, "ticker");
  return ticker && { kind: String(ticker.kind), items: Array.isArray(ticker.items) ? ticker.items : [] };
}

const tradingRow = "zelmail-link";
export const isTradingLinked = (settings: readonly Setting[]) => Boolean(row(settings, tradingRow)?.token);
export const isTradingOff = (settings: readonly Setting[]) => row(settings, tradingRow)?.off === true;

/** What the back end shows to who has linked a robot, until they choose. */
const firstCoins: Asset[] = [
  { id: "bitcoin", symbol: "BTC" },
  { id: "dogecoin", symbol: "DOGE" },
  { id: "official-trump", symbol: "TRUMP" },
];

/** As the person chose them: a coin is a coin, wherever its price comes from. */
export function chosenAssets(settings: readonly Setting[]): Asset[] {
  const items = tickerRow(settings)?.items ?? (isTradingLinked(settings) ? firstCoins : []);
  return items.map((asset) => ({
    ...asset,
    id: coins.find(([, , exchange]) => exchange === asset.id)?.[1] ?? asset.id,
  }));
}

// The card of the day

const cardRow = "card-of-the-day";
export const isCardShown = (settings: readonly Setting[]) => row(settings, cardRow)?.on === true;
/** It comes from the boards that are chosen for it; when none is, from all. */
export const showCard = (on: boolean) => saveRecord("settings", { id: cardRow, on });
/** A board was chosen for it, or is so no more. */
export const offerCard = async () => showCard((await act("list", {})).boards.some(({ daily }) => daily));

// Asking

let asked = 0;
let waiting = false;

/** Nobody has asked for a failure here: what was said before stays. `anew` passes over an answer on its way. */
export async function lookAtDay(anew = false): Promise<void> {
  const { settings } = workspace.get();
  const { country, off } = nameDayChoice(settings);
  const isNameKnown = chosenName(settings).trim() !== "" || day.get().userName !== undefined;
  const wanted =
    !isNameKnown || (country && !off) || isTradingLinked(settings) || (tickerRow(settings)?.kind ?? "none") !== "none";
  if ((waiting && !anew) || !wanted) return;
  const number = ++asked;
  waiting = true;
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const answer = await call("dashboard_feeds", { country: off ? "off" : country, timezone }).catch(() => undefined);
  if (number !== asked) return;
  waiting = false;
  if (answer) day.set((before) => withAnswer(before, answer));
}

async function choose(value: Setting, forgotten: Partial<Day> = {}) {
  await saveRecord("settings", value);
  day.set((before) => ({ ...before, ...forgotten }));
  void lookAtDay(true);
}

export const chooseNameDay = (change: NameDayRow) => choose({ ...stored("name-day"), ...change });
export const chooseTicker = (ticker: Ticker) => choose({ id: "ticker", ...ticker }, { quotes: [] });
export const linkTrading = (url: string, token: string) =>
  choose({ id: tradingRow, url, token }, { trading: undefined });
export const unlinkTrading = () => choose({ id: tradingRow, enabled: false }, { trading: undefined });
export const showTrading = (shown: boolean) => choose({ ...stored(tradingRow), off: !shown });
