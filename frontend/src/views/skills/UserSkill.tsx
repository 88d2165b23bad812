import { Puzzle } from "lucide-react";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { Code } from "../../components/Code";
import { EmptyState } from "../../components/EmptyState";
import { Problem } from "../../components/Page";
import { PlainText } from "../../components/PlainText";
import { BusyIndicator } from "../../components/Progress";
import { counted, formatList, t } from "../../texts";
import { explain } from "../../texts/problems";
import { SkillHolders } from "./SkillHolders";
import { requirementsInWords, reasonInWords } from "./reasons";
import {
  type Binding,
  type Item,
  type Package,
  accountsOf,
  accountsWithout,
  assignSkill,
  isBinding,
  previewSkill,
  previewPackage,
  isReadOnly,
  removeSkill,
  supportsSkills,
} from "./skills";
import css from "./skills.module.css";

interface LoadedSkill {
  item: Item;
  skillPackage?: Package;
  /** Why the skill can't be given with its files. */
  reasons: string[];
}

async function loadSkill(accountId: string, path: string): Promise<LoadedSkill> {
  const item = await previewSkill(accountId, path);
  if (item.kind !== "skill") return { item, reasons: [] };
  try {
    const skillPackage = await previewPackage(accountId, path);
    const reasons = new Set(skillPackage.reasons.map((reason) => reasonInWords(reason, skillPackage.blockedFiles)));
    return { item, skillPackage, reasons: [...reasons] };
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
export function UserSkill({ path, found }: Props) {
  const accounts = useWorkspace(({ accounts }) => accounts);
  const agents = useWorkspace(({ agents }) => agents);
  const settings = useWorkspace(({ settings }) => settings);
  const account = accounts.find(supportsSkills);
  const { value, problem, reload } = useAsync(
    async () => account && loadSkill(account.id, path),
    [account?.id, path, found],
  );
  if (!account)
    return (
      <EmptyState
        title={t("Your agents need Claude or Codex for this", "K tomu vaši agenti potřebují Claude nebo Codex")}
        action={
          <Button icon={Puzzle} tone="main" onPress={() => navigate("connections")}>
            {t("Connect an account", "Propojit účet")}
          </Button>
        }
      >
        {t(
          "You can use what you've set up for these programs once one of them is connected.",
          "Co jste pro tyto programy nastavili, půjde použít, až bude jeden z nich propojený.",
        )}
      </EmptyState>
    );
  if (problem && !value) return <Problem problem={problem} onRetry={reload} />;
  if (!value) return <BusyIndicator label={t("Reading it…", "Načítá se…")} />;

  const { item, skillPackage, reasons } = value;
  const files = skillPackage?.files.filter(({ path }) => path !== "SKILL.md") ?? [];
  const requirements = requirementsInWords(item.requirements, skillPackage?.canApply);
  const packageFor = (agent: Parameters<typeof isReadOnly>[0]) =>
    skillPackage?.canApply && isReadOnly(agent) ? skillPackage : undefined;
  const bindings = settings.filter((row): row is Binding => isBinding(row) && row.sourcePath === item.path);
  const holders = agents.flatMap((agent) => {
    const own = bindings.filter(({ agentId }) => agentId === agent.id);
    if (own.length === 0) return [];
    const isOld = own.some(
      ({ mode, digest }) => digest !== (mode === "native-skill" ? skillPackage?.digest : item.digest),
    );
    const projectId = own[0]!.projectId;
    const missingAccounts = accountsWithout(own, agent, accounts);
    return {
      agent,
      detail: isOld
        ? t(
            "Has the version you read earlier. It has changed since then.",
            "Má verzi, kterou jste četli dřív. Od té doby se změnila.",
          )
        : missingAccounts.length > 0
          ? t(
              "It can't use this with {0} yet.",
              "S účtem {0} ji zatím nemůže používat.",
              formatList(missingAccounts.map(({ alias }) => alias)),
            )
          : own[0]!.mode === "native-skill"
            ? t("Has it with its files", "Má ji i s jejími soubory")
            : t("Has its text", "Má jen její text"),
      update:
        isOld || missingAccounts.length > 0
          ? () => assignSkill({ agent, projectId, item, skillPackage: packageFor(agent) }, accounts)
          : undefined,
      remove: () => removeSkill(own),
    };
  });
  const others = agents.filter(
    (agent) => accountsOf(agent, accounts).length > 0 && !holders.some((holder) => holder.agent.id === agent.id),
  );

  return (
    <>
      <SkillHolders
        inProjects
        holders={holders}
        others={others}
        noAgents={t(
          "No agent works with Claude or Codex yet. Others can't have this.",
          "Zatím žádný agent nepracuje s Claude nebo Codexem. Jiní to mít nemohou.",
        )}
        describeGrant={(agent) =>
          packageFor(agent)
            ? t(
                "It gets exactly what you see here, including the files. Later changes only reach it once you've reviewed them.",
                "Dostane přesně to, co tu vidíte, i se soubory. Pozdější změny dostane, až když si je projdete.",
              )
            : t(
                "It gets exactly this text. Later changes only reach it once you've reviewed them.",
                "Dostane přesně tento text. Pozdější změny dostane, až když si je projdete.",
              )
        }
        onAssign={(agent, projectId) =>
          assignSkill({ agent, projectId, item, skillPackage: packageFor(agent) }, accounts)
        }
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
      {requirements.length > 0 && (
        <p className={css.reasons}>
          {t(
            "It also asks for this, which doesn't come with the text: {0}.",
            "Chce k tomu i věci, které se s textem nepředají: {0}.",
            formatList(requirements),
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
              <Code showAll text={content} />
            </details>
          ))}
        </section>
      )}
    </>
  );
}
