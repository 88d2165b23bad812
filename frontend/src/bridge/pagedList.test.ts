import { expect, test, vi } from "vitest";
import { createPagedList } from "./pagedList";

type Asked = { query: string; offset: number };

test("a list ignores late results of an earlier search", async () => {
  const answers = new Map<string, () => void>();
  const list = createPagedList({ query: "" }, ({ query, offset }: Asked) => {
    const page = { total: 300, items: [{ id: `${query}${offset}` }] };
    return new Promise<typeof page>((answer) => answers.set(`${query}${offset}`, () => answer(page)));
  });
  const shown = () => Object.values(list.listing.get().pages).flatMap((items) => items.map(({ id }) => id));

  list.show(100, 110);
  await vi.waitFor(() => expect(answers.has("100")).toBe(true), 30_000);
  const first = list.setFilter({ query: "ro" });
  const second = list.setFilter({ query: "rose" });
  answers.get("rose0")!();
  await second;
  answers.get("ro0")!();
  await first;
  answers.get("100")!();
  await Promise.resolve();
  await Promise.resolve();
  expect(shown()).toEqual(["rose0"]);
});
