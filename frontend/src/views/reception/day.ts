import { boardAction } from "../../bridge/boards";
import { call } from "../../bridge/call";
import type { Setting } from "../../bridge/records";
import { createStore } from "../../bridge/store";
import { saveRecord, workspace } from "../../bridge/workspace";
import { currentLanguage } from "../../texts";
import { defaultNameDayCountry } from "../../texts/nameDayCountries";
import { today } from "../../texts/days";

/** Price of a coin or a share. */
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

interface FeedStatus {
  stale?: true;
  error?: string;
}
/** Results of a ZelBot on one day, in dollars. */
export interface Trading {
  date?: string;
  netPnlUsd?: number | null;
  feesUsd?: number | null;
  fundingUsd?: number | null;
  equityUsd?: number | null;
  trades?: number | null;
}
export interface DayAnswer {
  nameDay: Partial<NameDay> & FeedStatus;
  prices: { coins?: Quote[] } & FeedStatus;
  zelbot: Trading & FeedStatus;
  userName: string | null;
  at: number;
}

declare module "../../bridge/commands" {
  interface Results {
    dashboard_feeds: DayAnswer;
  }
}

/** The last answer of a service, and when it came. */
export interface FeedValue<Value> {
  value: Value;
  at: number;
}
export interface Day {
  nameDay?: FeedValue<NameDay>;
  quotes: FeedValue<Quote>[];
  trading?: FeedValue<Trading>;
  /** The user's name on this computer, null if it is not a real name. */
  userName?: string | null;
}

/** Adds a new answer. If a service fails or leaves out what was requested, its previous answer is kept. */
export function mergeAnswer(day: Day, { nameDay, prices, zelbot, userName, at }: DayAnswer): Day {
  const latest = <Value>(value: Value | undefined, { stale }: FeedStatus, before?: FeedValue<Value>) =>
    value === undefined || (stale && before) ? before : { value, at };
  const quote = (coin: Quote) =>
    latest(
      coin.price === null ? undefined : coin,
      prices,
      day.quotes.find(({ value }) => value.symbol === coin.symbol),
    );
  return {
    nameDay: latest(nameDay.names === undefined ? undefined : (nameDay as NameDay), nameDay, day.nameDay),
    quotes: prices.coins?.map(quote).filter((feedValue) => feedValue !== undefined) ?? day.quotes,
    trading: latest(zelbot.date === undefined ? undefined : (zelbot as Trading), zelbot, day.trading),
    userName,
  };
}

export const day = createStore<Day>({ quotes: [] });

const row = (settings: readonly Setting[], id: string) => settings.find((setting) => setting.id === id);
const stored = (id: string): Setting => row(workspace.get().settings, id) ?? { id };

// The user's name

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
  return { country: country ?? defaultNameDayCountry(currentLanguage(), navigator.language), off };
}

/** Whether the names are for today. Older ones don't apply, even if there are no others. */
export const isFromToday = ({ at }: FeedValue<NameDay>, now = new Date()) => today(new Date(at * 1000)) === today(now);

// Coins and shares

export interface Asset {
  id: string;
  symbol: string;
}

/** Coins with their ids at the service for coins and at the exchange, which knows shares as well. */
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

export const maxAssets = 4;

/** Returns a share in the notation of the exchange, such as AAPL or CEZ.PR. Undefined if the text is none. */
export const parseShare = (text: string): Asset | undefined =>
  /^[A-Za-z0-9\-_.=^]{1,40}$/.test(text) ? { id: text.toUpperCase(), symbol: text.toUpperCase() } : undefined;

/**
 * Returns the stored form of the user's choice. If it contains shares, the prices of coins come from the exchange, too.
 */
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

/** Whether the exchange lists the price in dollars. */
export const isInDollars = ({ id }: Asset) => !/[.=^]/.test(id);

interface Ticker {
  kind: string;
  items: Asset[];
}
/** Returns the user's choice, undefined if the back end chooses. */
export function tickerRow(settings: readonly Setting[]): Ticker | undefined {
  const ticker = row(settings, "ticker");
  return ticker && { kind: String(ticker.kind), items: Array.isArray(ticker.items) ? ticker.items : [] };
}

const tradingRow = "zelmail-link";
export const isTradingLinked = (settings: readonly Setting[]) => Boolean(row(settings, tradingRow)?.token);
export const isTradingOff = (settings: readonly Setting[]) => row(settings, tradingRow)?.off === true;

/** Coins that the back end shows to users with a linked trading bot until they choose. */
const firstCoins: Asset[] = [
  { id: "bitcoin", symbol: "BTC" },
  { id: "dogecoin", symbol: "DOGE" },
  { id: "official-trump", symbol: "TRUMP" },
];

/** Returns the assets as the user chose them. A coin has the same id, wherever its price comes from. */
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
/** Turns the card of the day on or off. It comes from boards chosen for it, or from all if there are none. */
export const showCard = (on: boolean) => saveRecord("settings", { id: cardRow, on });
/** Turns the card of the day on if any board is chosen for it, otherwise off. */
export const updateCardSetting = async () =>
  showCard((await boardAction("list", {})).boards.some(({ daily }) => daily));

// Requests

let requestCount = 0;
let isLoading = false;

/**
 * Loads the facts about the day. Errors are ignored and the previous facts stay, since the user hasn't asked for
 * anything. With `isForced`, a pending answer is ignored.
 */
export async function loadDay(isForced = false): Promise<void> {
  const { settings } = workspace.get();
  const { country, off } = nameDayChoice(settings);
  const isNameKnown = chosenName(settings).trim() !== "" || day.get().userName !== undefined;
  const isNeeded =
    !isNameKnown || (country && !off) || isTradingLinked(settings) || (tickerRow(settings)?.kind ?? "none") !== "none";
  if ((isLoading && !isForced) || !isNeeded) return;
  const number = ++requestCount;
  isLoading = true;
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const answer = await call("dashboard_feeds", { country: off ? "off" : country, timezone }).catch(() => undefined);
  if (number !== requestCount) return;
  isLoading = false;
  if (answer) day.set((before) => mergeAnswer(before, answer));
}

async function saveChoice(value: Setting, cleared: Partial<Day> = {}) {
  await saveRecord("settings", value);
  day.set((before) => ({ ...before, ...cleared }));
  void loadDay(true);
}

export const chooseNameDay = (change: NameDayRow) => saveChoice({ ...stored("name-day"), ...change });
export const chooseTicker = (ticker: Ticker) => saveChoice({ id: "ticker", ...ticker }, { quotes: [] });
export const linkTrading = (url: string, token: string) =>
  saveChoice({ id: tradingRow, url, token }, { trading: undefined });
export const unlinkTrading = () => saveChoice({ id: tradingRow, enabled: false }, { trading: undefined });
export const showTrading = (shown: boolean) => saveChoice({ ...stored(tradingRow), off: !shown });
