import { expect, test } from "vitest";
import { firstCountry } from "../../texts/countries";
import { type Day, type DayAnswer, isOfToday, tickerOf, withAnswer } from "./day";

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

test("a service that is silent or refuses leaves what it said, with the time of that", () => {
  const names = { names: "Čestmír", holiday: false, country: "cz" };
  const known: Day = withAnswer({ quotes: [] }, answer(1, { nameDay: names, prices: { coins: [bitcoin, apple] } }));
  const kept = [
    answer(2, {}),
    answer(2, { nameDay: { ...names, stale: true }, prices: { coins: [bitcoin, apple], stale: true } }),
    answer(2, { prices: { coins: [refused, { ...apple, price: null }] } }),
  ];
  for (const silent of kept) expect(withAnswer(known, silent)).toEqual(known);
  expect(withAnswer(known, answer(2, { prices: { coins: [refused, apple] } })).quotes.map(({ at }) => at)).toEqual([
    1, 2,
  ]);
});

test("a name day is over at midnight, also when its service is silent", () => {
  const said = { value: { names: "Silvestr", holiday: false, country: "cz" }, at: +new Date(2026, 11, 31, 22) / 1000 };
  expect(isOfToday(said, new Date(2026, 11, 31, 23, 59))).toBe(true);
  expect(isOfToday(said, new Date(2027, 0, 1, 0, 1))).toBe(false);
});

test("coins are asked for where shares are as soon as there is a share", () => {
  const coin = { id: "bitcoin", symbol: "Bitcoin" };
  const share = { id: "AAPL", symbol: "AAPL" };
  expect(tickerOf([coin])).toEqual({ kind: "crypto", items: [coin] });
  expect(tickerOf([coin, share])).toEqual({ kind: "stocks", items: [{ ...coin, id: "BTC-USD" }, share] });
});

test("name days are those of the country, if people there have them", () => {
  const cases = [
    ["cs", "de-DE", "cz"],
    ["de", "de-AT", "at"],
    ["de", "de", "de"],
    ["en", "en-US", ""],
    ["en", "en-CZ", "cz"],
    ["pt", "pt-PT", ""],
  ] as const;
  for (const [language, system, country] of cases) expect(firstCountry(language, system)).toBe(country);
});
