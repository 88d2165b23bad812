import { ArrowUpRight } from "lucide-react";
import { useEffect, useRef } from "react";
import { formatNumber, t } from "../texts";
import { Badge } from "./Badge";
import choice from "./Choice.module.css";
import css from "./Links.module.css";

interface Props {
  label: string;
  /** `count`: number of items that wait there for the user. */
  links: { href: string; label: string; chosen?: boolean; leadsAway?: boolean; count?: number }[];
}

const renderLink = ({ href, label, chosen, leadsAway, count }: Props["links"][number]) => (
  <a key={href} href={href} aria-current={chosen ? "page" : undefined}>
    {label}
    {count ? (
      <Badge tone="agent">
        {formatNumber(count)}
        <i className="only-spoken"> {t("waiting for you", "čeká na vás")}</i>
      </Badge>
    ) : null}
    {leadsAway && <ArrowUpRight aria-hidden />}
  </a>
);

/** Tabs that link to pages. */
export function LinkTabs({ label, links }: Props) {
  const nav = useRef<HTMLElement>(null);
  const chosen = links.findIndex((link) => link.chosen);
  useEffect(() => {
    // Centered, so that the neighboring tabs are visible, too.
    nav.current?.children[chosen]?.scrollIntoView({ block: "nearest", inline: "center" });
  }, [chosen]);
  return (
    <nav ref={nav} aria-label={label} className={`${choice.tabs} ${css.tabs}`}>
      {links.map(renderLink)}
    </nav>
  );
}

/** Side list of links, for pages with too many of them for `LinkTabs`. */
export function LinkList({ label, links }: Props) {
  return (
    <nav aria-label={label} className={css.list}>
      <strong aria-hidden>{label}</strong>
      {links.filter(({ leadsAway }) => !leadsAway).map(renderLink)}
      <hr />
      {links.filter(({ leadsAway }) => leadsAway).map(renderLink)}
    </nav>
  );
}
