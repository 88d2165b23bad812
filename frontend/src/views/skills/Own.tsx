import { Puzzle } from "lucide-react";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace } from "../../bridge/workspace";
import { go } from "../../frame/place";
import { Button } from "../../parts/Button";
import { Code } from "../../parts/Code";
import { Empty } from "../../parts/Empty";
import { Problem } from "../../parts/Page";
import { PlainText } from "../../parts/PlainText";
import { Working } from "../../parts/Progress";
import { counted, formatList, t } from "../../texts";
import { explain } from "../../texts/problems";
import { Given } from "./Given";
import { asksInWords, reasonInWords } from "./reasons";
import {
  type Binding,
  type Item,
  type Package,
  accountsOf,
  accountsWithout,
  give,
  isBinding,
  look,
  lookWhole,
  onlyReads,
  takeAway,
  takesSkills,
} from "./setup";
import css from "./skills.module.css";

interface Read {
  item: Item;
  whole?: Package;
  /** Why the skill can't be given with its files. */
  reasons: string[];
}

async function read(accountId: string, path: string): Promise<Read> {
  const item = await look(accountId, path);
  if (item.kind !== "skill") return { item, reasons: [] };
  try {
    const whole = await lookWhole(accountId, path);
    const reasons = new Set(whole.reasons.map((reason) => reasonInWords(reason, whole.blockedFiles)));
    return { item, whole, reasons: [...reasons] };
  } catch (problem) {
    return { item, reasons: [explain(problem)] };
  }
}

interface Props {
  path: string;
  /** Result of the latest search for skills. A new one reloads this skill, too. */
  found: unknown;
}

/** A skill or text of the user: its contents, the agents that have it, and a form for giving it to another one. */
export function Own({ path, found }: Props) {
  const accounts = useWorkspace(({ accounts }) => accounts);
  const agents = useWorkspace(({ agents }) => agents);
  const settings = useWorkspace(({ settings }) => settings);
  const account = accounts.find(takesSkills);
  const { value, problem, reload } = useAnswer(
    async () => account && read(account.id, path),
    [account?.id, path, found],
  );
  if (!account)
    return (
      <Empty
        title={t("Your agents need Claude or Codex for this", "K tomu vaši agenti potřebují Claude nebo Codex")}
        action={
          <Button icon={Puzzle} tone="main" onPress={() => go("connections")}>
            {t("Connect an account", "Propojit účet")}
          </Button>
        }
      >
        {t(
          "You can use what you've set up for these programs once one of them is connected.",
          "Co jste pro tyto programy nastavili, půjde použít, až bude jeden z nich propojený.",
        )}
      </Empty>
    );
  if (problem && !value) return <Problem problem={problem} onRetry={reload} />;
  if (!value) return <Working label={t("Reading it…", "Načítá se…")} />;

  const { item, whole, reasons } = value;
  const files = whole?.files.filter(({ path }) => path !== "SKILL.md") ?? [];
  const asks = asksInWords(item.requirements, whole?.canApply);
  const asWhole = (agent: Parameters<typeof onlyReads>[0]) => (whole?.canApply && onlyReads(agent) ? whole : undefined);
  const bindings = settings.filter((row): row is Binding => isBinding(row) && row.sourcePath === item.path);
  const holders = agents.flatMap((agent) => {
    const own = bindings.filter(({ agentId }) => agentId === agent.id);
    if (own.length === 0) return [];
    const isOld = own.some(({ mode, digest }) => digest !== (mode === "native-skill" ? whole?.digest : item.digest));
    const projectId = own[0]!.projectId;
    const lacks = accountsWithout(own, agent, accounts);
    return {
      agent,
      detail: isOld
        ? t(
            "Has the version you read earlier. It has changed since then.",
            "Má verzi, kterou jste četli dřív. Od té doby se změnila.",
          )
        : lacks.length > 0
          ? t(
              "It can't use this with {0} yet.",
              "S účtem {0} ji zatím nemůže používat.",
              formatList(lacks.map(({ alias }) => alias)),
            )
          : own[0]!.mode === "native-skill"
            ? t("Has it with its files", "Má ji i s jejími soubory")
            : t("Has its text", "Má jen její text"),
      renew:
        isOld || lacks.length > 0 ? () => give({ agent, projectId, item, whole: asWhole(agent) }, accounts) : undefined,
      takeAway: () => takeAway(own),
    };
  });
  const others = agents.filter(
    (agent) => accountsOf(agent, accounts).length > 0 && !holders.some((holder) => holder.agent.id === agent.id),
  );

  return (
    <>
      <Given
        inProjects
        holders={holders}
        others={others}
        nobody={t(
          "No agent works with Claude or Codex yet. Others can't have this.",
          "Zatím žádný agent nepracuje s Claude nebo Codexem. Jiní to mít nemohou.",
        )}
        what={(agent) =>
          asWhole(agent)
            ? t(
                "It gets exactly what you see here, including the files. Later changes only reach it once you've reviewed them.",
                "Dostane přesně to, co tu vidíte, i se soubory. Pozdější změny dostane, až když si je projdete.",
              )
            : t(
                "It gets exactly this text. Later changes only reach it once you've reviewed them.",
                "Dostane přesně tento text. Pozdější změny dostane, až když si je projdete.",
              )
        }
        onGive={(agent, projectId) => give({ agent, projectId, item, whole: asWhole(agent) }, accounts)}
      />
      {reasons.length > 0 && (
        <div className={css.reasons}>
          <p>{t("Agents get its text only:", "Agenti dostanou jen její text:")}</p>
          <ul>
            {reasons.map((reason) => (
              <li key={reason}>{reason}</li>
            ))}
          </ul>
        </div>
      )}
      {asks.length > 0 && (
        <p className={css.reasons}>
          {t(
            "It also asks for this, which doesn't come with the text: {0}.",
            "Chce k tomu i věci, které se s textem nepředají: {0}.",
            formatList(asks),
          )}
        </p>
      )}
      <PlainText text={item.content} />
      {files.length > 0 && (
        <section>
          <h2>
            {counted(
              files.length,
              ["{0} more file", "{0} more files"],
              ["{0} další soubor", "{0} další soubory", "{0} dalších souborů"],
            )}
          </h2>
          {files.map(({ path, content }) => (
            <details key={path} className={css.file}>
              <summary>{path}</summary>
              <Code whole text={content} />
            </details>
          ))}
        </section>
      )}
    </>
  );
}
