import { Check, TriangleAlert } from "lucide-react";
import { useState } from "react";
import { Button } from "../../components/Button";
import { TextArea } from "../../components/Field";
import { formatAgo, t } from "../../texts";
import { type FeedTestResult, testFeeds } from "./feedTest";
import css from "./schedules.module.css";

/** Translates the back end's message about a source. */
function describeFeedProblem(problem: string): string {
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

export function FeedResult({ result }: { result: FeedTestResult }) {
  const Icon = result.problem ? TriangleAlert : Check;
  return (
    <li data-problem={result.problem ? true : undefined}>
      <Icon aria-hidden />
      <span>
        <strong>{result.name ?? result.address}</strong>
        <small>
          {result.problem
            ? describeFeedProblem(result.problem)
            : `${result.headline} · ${formatAgo(result.newest ?? 0)}`}
        </small>
      </span>
    </li>
  );
}

/** Field for the addresses of news sources. A button tests what they provide. */
export function Feeds({ feeds, onChange }: { feeds: string[]; onChange: (feeds: string[]) => void }) {
  const [results, setResults] = useState<FeedTestResult[]>([]);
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
        onPress={async () => setResults(await testFeeds(addresses))}
      >
        {t("Test the sources", "Vyzkoušet zdroje")}
      </Button>
      {results.length > 0 && (
        <ul role="list" className={css.feedResults}>
          {results.map((result) => (
            <FeedResult key={result.address} result={result} />
          ))}
        </ul>
      )}
    </>
  );
}
