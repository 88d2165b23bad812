import { type ReactNode, useState } from "react";
import { Button } from "../../components/Button";
import { counted } from "../../texts";
import css from "./files.module.css";

const shown = 6;

export const showAllLabel = (count: number) =>
  counted(count, ["Show all {0}", "Show all {0}"], ["Zobrazit {0}", "Zobrazit všechny {0}", "Zobrazit všech {0}"]);

/** The first rows of a list, with a button that shows the others. */
export function ShortList<Item>({
  items = [],
  render,
}: {
  items?: readonly Item[];
  render: (item: Item) => ReactNode;
}) {
  const [all, setAll] = useState(false);
  if (items.length === 0) return null;
  return (
    <>
      <div className={css.rows}>{(all ? items : items.slice(0, shown)).map(render)}</div>
      {!all && items.length > shown && (
        <Button size="small" onPress={() => setAll(true)}>
          {showAllLabel(items.length)}
        </Button>
      )}
    </>
  );
}
