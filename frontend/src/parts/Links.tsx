import { ArrowUpRight } from "lucide-react";
import { useEffect, useRef } from "react";
import { formatNumber, t } from "../texts";
import { Badge } from "./Badge";
import choice from "./Choice.module.css";
import css from "./Links.module.css";

interface Props {
  label: string;
  /** `count` says how many things wait there for the person. */
  links: { href: string; label: string; chosen?: boolean; leadsAway?: boolean; count?: number }[];
}

const draw = ({ href, label, chosen, leadsAway, count }: Props["links"][number]) => (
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

/** Tabs that are places with addresses of their own. */
export function LinkTabs({ label, links }: Props) {
  const nav = useRef<HTMLElement>(null);
  const chosen = links.findIndex((link) => link.chosen);
  useEffect(() => {
    nav.current?.children[chosen]?.scrollIntoView({ block: "nearest", inline: "center" }); // the next ones are in reach
  }, [chosen]);
  return (
    <nav ref={nav} aria-label={label} className={`${choice.tabs} ${css.tabs}`}>
      {links.map(draw)}
    </nav>
  );
}

/** The same as a list at the side, where there are too many for tabs. */
export function LinkList({ label, links }: Props) {
  return (
    <nav aria-label={label} className={css.list}>
      <strong aria-hidden>{label}</strong>
      {links.filter(({ leadsAway }) => !leadsAway).map(draw)}
      <hr />
      {links.filter(({ leadsAway }) => leadsAway).map(draw)}
    </nav>
  );
}
