import { ArrowLeft, ListFilter } from "lucide-react";
import { type ReactNode, useState } from "react";
import { t } from "../texts";
import { Button, IconButton } from "./Button";
import css from "./Pane.module.css";
import { Popover } from "./Popover";

interface ListPaneProps {
  label: string;
  /** Search field and buttons beside it. */
  head: ReactNode;
  /** Fixed content between the head and the list. */
  above?: ReactNode;
  /** Fixed content below the list. */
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

/** Placeholder for a list without results, with a button that shows all items. */
export function NoResults({ children, all, onAll }: { children: ReactNode; all: string; onAll?: () => unknown }) {
  return (
    <div className={css.noResults}>
      <p>{children}</p>
      {onAll && (
        <Button size="small" onPress={onAll}>
          {all}
        </Button>
      )}
    </div>
  );
}

/** Button that opens the filters of a list. */
export function FilterButton({ active, children }: { active: boolean; children: ReactNode }) {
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
        <Popover formLabel={label} anchor={anchor} onClose={() => setAnchor(null)} placement="bottom-end">
          {children}
        </Popover>
      )}
    </>
  );
}

interface PaneHeaderProps {
  /** Button that leads back to the list, for windows too narrow for both. */
  back: { label: string; onPress: () => unknown };
  /** There is no list beside it, so the back button is always shown. */
  standalone?: boolean;
  leading?: ReactNode;
  title: string;
  detail: ReactNode;
  /** Buttons at the end. */
  children?: ReactNode;
}

/** Heading of the main pane, in two lines. */
export function PaneHeader({ back, standalone, leading, title, detail, children }: PaneHeaderProps) {
  return (
    <header className={css.head} data-alone={standalone || undefined}>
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
