import { expect, test } from "vitest";
import { defaultNameDayCountry } from "../../texts/nameDayCountries";
import { type Day, type DayAnswer, isFromToday, tickerOf, mergeAnswer } from "./day";

const answer = (at: number, parts: Partial<DayAnswer>): DayAnswer => ({
  nameDay: { error: "none" },
  prices: { error: "Price service unavailable" },
  zelbot: { error: "not-configured" },
  userName: null,
  at,
  ...parts,
});
const bitcoin = { symbol: "Bitcoin", price: 98_240, changePercent: 1.2 };
const apple = { symbol: "AAPL", price: 243.1, changePercent: -0.4 };
const refused = { symbol: "Bitcoin", price: null, changePercent: null };

test("a service that fails or doesn't answer keeps its last value and time", () => {
  const names = { names: "Čestmír", holiday: false, country: "cz" };
  const known: Day = mergeAnswer({ quotes: [] }, answer(1, { nameDay: names, prices: { coins: [bitcoin, apple] } }));
  const kept = [
    answer(2, {}),
    answer(2, { nameDay: { ...names, stale: true }, prices: { coins: [bitcoin, apple], stale: true } }),
    answer(2, { prices: { coins: [refused, { ...apple, price: null }] } }),
  ];
  for (const silent of kept) expect(mergeAnswer(known, silent)).toEqual(known);
  expect(mergeAnswer(known, answer(2, { prices: { coins: [refused, apple] } })).quotes.map(({ at }) => at)).toEqual([
    1, 2,
  ]);
});

test("a name day ends at midnight, even if its service doesn't answer", () => {
  const said = { value: { names: "Silvestr", holiday: false, country: "cz" }, at: +new Date(2026, 11, 31, 22) / 1000 };
  expect(isFromToday(said, new Date(2026, 11, 31, 23, 59))).toBe(true);
  expect(isFromToday(said, new Date(2027, 0, 1, 0, 1))).toBe(false);
});

test("coin prices come from the exchange if the list contains a share", () => {
  const coin = { id: "bitcoin", symbol: "Bitcoin" };
  const share = { id: "AAPL", symbol: "AAPL" };
  expect(tickerOf([coin])).toEqual({ kind: "crypto", items: [coin] });
  expect(tickerOf([coin, share])).toEqual({ kind: "stocks", items: [{ ...coin, id: "BTC-USD" }, share] });
});

test("name days are those of the user's country, if it has any", () => {
  const cases = [
    ["cs", "de-DE", "cz"],
    ["de", "de-AT", "at"],
    ["de", "de", "de"],
    ["en", "en-US", ""],
    ["en", "en-CZ", "cz"],
    ["pt", "pt-PT", ""],
  ] as const;
  for (const [language, system, country] of cases) expect(defaultNameDayCountry(language, system)).toBe(country);
});
