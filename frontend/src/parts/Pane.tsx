import { ArrowLeft, ListFilter } from "lucide-react";
import { type ReactNode, useState } from "react";
import { t } from "../texts";
import { Button, IconButton } from "./Button";
import css from "./Pane.module.css";
import { Popover } from "./Popover";

interface ListPaneProps {
  label: string;
  /** The search, and buttons beside it. */
  head: ReactNode;
  /** Stands between the head and the list and does not scroll. */
  above?: ReactNode;
  /** The same under the list. */
  below?: ReactNode;
  children: ReactNode;
}

/** A list with its search, for one side of `SplitPanes`. */
export function ListPane({ label, head, above, below, children }: ListPaneProps) {
  return (
    <section className={css.list} aria-label={label}>
      <header>{head}</header>
      {above}
      <div className={css.body}>{children}</div>
      {below}
    </section>
  );
}

/** What stands in place of a list without entries, with the way back to all of them. */
export function Nothing({ children, all, onAll }: { children: ReactNode; all: string; onAll?: () => unknown }) {
  return (
    <div className={css.nothing}>
      <p>{children}</p>
      {onAll && (
        <Button size="small" onPress={onAll}>
          {all}
        </Button>
      )}
    </div>
  );
}

/** The button behind which a list is narrowed. */
export function Filter({ active, children }: { active: boolean; children: ReactNode }) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const label = t("Filter", "Filtrovat");
  return (
    <>
      <IconButton
        icon={ListFilter}
        label={label}
        chosen={active}
        aria-expanded={anchor !== null}
        onPress={(event) => setAnchor(anchor ? null : event.currentTarget)}
      />
      {anchor && (
        <Popover form={label} anchor={anchor} onClose={() => setAnchor(null)} placement="bottom-end">
          {children}
        </Popover>
      )}
    </>
  );
}

interface PaneHeadProps {
  /** The way to the list, for windows in which the two take turns. */
  back: { label: string; onPress: () => unknown };
  /** No list stands beside it: the way back is always there. */
  alone?: boolean;
  leading?: ReactNode;
  title: string;
  detail: ReactNode;
  /** Buttons at the end. */
  children?: ReactNode;
}

/** What the main pane shows, in two lines. */
export function PaneHead({ back, alone, leading, title, detail, children }: PaneHeadProps) {
  return (
    <header className={css.head} data-alone={alone || undefined}>
      <span className={css.back}>
        <IconButton icon={ArrowLeft} {...back} />
      </span>
      {leading}
      <div className={css.title}>
        <h1 title={title}>{title}</h1>
        <p>{detail}</p>
      </div>
      {children}
    </header>
  );
}
