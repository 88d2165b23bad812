import { Check, TriangleAlert } from "lucide-react";
import { useState } from "react";
import { Button } from "../../parts/Button";
import { TextArea } from "../../parts/Field";
import { formatAgo, t } from "../../texts";
import { type FeedLook, lookAtFeeds } from "./feeds";
import css from "./schedules.module.css";

/** Translates the back end's message about a source. */
function problemOf(problem: string): string {
  const answered = /^the server answered (\d+)$/.exec(problem);
  if (answered) return t("The server answered {0}", "Server odpověděl {0}", answered[1]!);
  const words: Record<string, string> = {
    "no readable story": t(
      "Its stories have no complete date or address, so none can be used.",
      "Jeho zprávy nemají celé datum nebo adresu, takže z něj žádnou nelze převzít.",
    ),
    "not an RSS feed": t("This is a page, not a news feed.", "Tohle je stránka, ne zdroj zpráv."),
    "not a web address": t("This is not a web address.", "Tohle není webová adresa."),
    "no answer within 20 s": t("It didn't respond in time.", "Neodpověděl včas."),
  };
  return words[problem] ?? t("It can't be reached.", "Není dostupný.");
}

export function Look({ look }: { look: FeedLook }) {
  const Icon = look.problem ? TriangleAlert : Check;
  return (
    <li data-problem={look.problem ? true : undefined}>
      <Icon aria-hidden />
      <span>
        <strong>{look.name ?? look.address}</strong>
        <small>{look.problem ? problemOf(look.problem) : `${look.headline} · ${formatAgo(look.newest ?? 0)}`}</small>
      </span>
    </li>
  );
}

/** Field for the addresses of news sources. A button tests what they provide. */
export function Feeds({ feeds, onChange }: { feeds: string[]; onChange: (feeds: string[]) => void }) {
  const [looks, setLooks] = useState<FeedLook[]>([]);
  const addresses = feeds.map((feed) => feed.trim()).filter(Boolean);
  return (
    <>
      <TextArea
        label={t("News sources, one address per line", "Zdroje zpráv, na každém řádku jedna adresa")}
        hint={t("Addresses of RSS or Atom feeds.", "Adresy zdrojů RSS nebo Atom.")}
        placeholder="https://example.org/rss"
        rows={3}
        value={feeds.join("\n")}
        onChange={(text) => onChange(text.split("\n"))}
      />
      <Button
        size="small"
        disabled={addresses.length === 0}
        onPress={async () => setLooks(await lookAtFeeds(addresses))}
      >
        {t("Test the sources", "Vyzkoušet zdroje")}
      </Button>
      {looks.length > 0 && (
        <ul role="list" className={css.looks}>
          {looks.map((look) => (
            <Look key={look.address} look={look} />
          ))}
        </ul>
      )}
    </>
  );
}
