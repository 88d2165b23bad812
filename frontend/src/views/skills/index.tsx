import { BookOpen, FileText, Plug, RefreshCw, Sparkles } from "lucide-react";
import { useState } from "react";
import { call } from "../../bridge/call";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import type { ViewProps } from "../../frame/page";
import { Badge } from "../../components/Badge";
import { Button, IconButton } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { SearchField } from "../../components/Field";
import { ListPane, NoResults, PaneHeader } from "../../components/Pane";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { Row } from "../../components/Row";
import { SplitPanes } from "../../components/SplitPanes";
import { VirtualList } from "../../components/VirtualList";
import { counted, t } from "../../texts";
import { createMatcher } from "../../texts/textSearch";
import { AddPlugin } from "./AddPlugin";
import { BuiltInSkillPage } from "./BuiltInSkill";
import { UserSkill } from "./UserSkill";
import { type BuiltInSkill, type Catalog, type Skill, isBinding, supportsSkills } from "./skills";
import css from "./skills.module.css";
import { compareBuiltInSkills, detailOf, titleOf } from "./titles";

interface ListedSkill {
  /** Route: "tavrel" and the name, or "own" and the path of the text. */
  route: string[];
  group: string;
  title: string;
  detail: string;
  icon: typeof BookOpen;
  off?: boolean;
  skill?: BuiltInSkill;
}

const toListed = (group: string, { name, description, folder }: Skill, off = false): ListedSkill => ({
  route: ["own", `${folder}/SKILL.md`],
  group,
  title: name,
  detail: description,
  icon: BookOpen,
  off,
});

/** Lists each skill once, although installers link one in several places. */
function list(builtIn: BuiltInSkill[], catalog: Catalog, texts: { name: string; path: string }[]): ListedSkill[] {
  const yours = t("Yours", "Vaše");
  const own = [...catalog.claude.skills, ...catalog.agents.skills, ...catalog.codex.skills];
  const all = [
    ...texts.map(({ name, path }) => ({
      route: ["own", path],
      group: yours,
      title: name,
      detail: t("What you want from every session", "Co chcete v každé relaci"),
      icon: FileText,
    })),
    ...own.map((skill) => toListed(yours, skill)),
    ...catalog.claude.plugins.flatMap(({ name, enabled, skills }) =>
      skills.map((skill) => toListed(t("Plugin {0}", "Plugin {0}", name), skill, !enabled)),
    ),
    ...builtIn.toSorted(compareBuiltInSkills).map((skill) => ({
      route: ["tavrel", skill.name],
      group: t("From Tavrel", "Od Tavrelu"),
      title: titleOf(skill.name),
      detail: detailOf(skill),
      icon: Sparkles,
      skill,
    })),
  ];
  const seen = new Set<string>();
  return all.filter(({ route }) => !seen.has(route.join()) && seen.add(route.join()));
}

async function load(accounts: { id: string; method: string }[]) {
  const [builtIn, catalog] = await Promise.all([workspaceCall("builtInSkills", {}), call("local_catalog")]);
  const texts = await Promise.all(
    (["claude-code", "codex"] as const).map(async (method) => {
      const account = accounts.find((one) => one.method === method);
      const directory = method === "codex" ? catalog.codex.folder : catalog.claude.folder;
      if (!account) return [];
      try {
        const { items } = await call("inspect_environment", { accountId: account.id, directory, confirmed: true });
        return items.filter(({ kind }) => kind === "instructions");
      } catch {
        return []; // the folder doesn't exist
      }
    }),
  );
  return (latest = { catalog, found: list(builtIn, catalog, texts.flat()) });
}

/** Result of the last search, shown while a new one runs. */
let latest: { catalog: Catalog; found: ListedSkill[] } | undefined;

/** Skills for agents: the built-in ones, and those that the user has set up for agent programs. */
export default function Skills({ rest: [kind, ...path] }: ViewProps) {
  const accounts = useWorkspace(({ accounts }) => accounts);
  const settings = useWorkspace(({ settings }) => settings);
  const agents = useWorkspace(({ agents }) => agents);
  const [search, setSearch] = useState("");
  const [adding, setAdding] = useState(false);
  const official = accounts.filter(supportsSkills);
  const { value = latest, problem, reload } = useAsync(() => load(official), [official.map(({ id }) => id).join()]);
  if (problem && !value) return <Problem problem={problem} onRetry={reload} />;
  if (!value) return <BusyIndicator label={t("Looking for your skills", "Hledají se vaše dovednosti")} />;

  const route = kind && [kind, path.join("/")].join();
  const chosen = value.found.find((one) => one.route.join() === route);
  const query = search.trim();
  const isFound = createMatcher(query);
  const shown = value.found.filter(({ title, detail }) => isFound(`${title} ${detail}`));
  const bindings = settings.filter(isBinding);
  const holdersOf = ({ route: [kind, id] }: ListedSkill) => {
    if (kind === "tavrel") return agents.filter(({ tavrelSkills }) => tavrelSkills?.includes(id!));
    const given = bindings.filter(({ sourcePath }) => sourcePath === id);
    return given.length === 0 ? [] : agents.filter((agent) => given.some(({ agentId }) => agentId === agent.id));
  };
  /** Inserts the name of each group before its first row. */
  const rows = shown.flatMap((one, at) => (one.group === shown[at - 1]?.group ? [one] : [one.group, one]));

  return (
    <SplitPanes
      id="skills"
      label={t("Width of the list", "Šířka seznamu")}
      narrow={chosen ? "main" : "side"}
      side={
        <ListPane
          label={t("Skills", "Dovednosti")}
          above={!chosen && <h1 className="only-spoken">{t("Skills", "Dovednosti")}</h1>}
          head={
            <>
              <SearchField label={t("Find a skill", "Najít dovednost")} value={search} onChange={setSearch} />
              <IconButton icon={RefreshCw} label={t("Check again", "Zkontrolovat znovu")} onPress={reload} />
              <IconButton icon={Plug} label={t("Add a plugin", "Přidat plugin")} onPress={() => setAdding(true)} />
            </>
          }
        >
          {rows.length > 0 && (
            <VirtualList
              rows
              label={t("Skills", "Dovednosti")}
              items={rows}
              resetKey={query}
              identify={(row) => (typeof row === "string" ? row : row.route.join())}
              estimate={57}
              render={(row) => {
                if (typeof row === "string") return <h2 className={css.group}>{row}</h2>;
                const holders = holdersOf(row);
                return (
                  <Row
                    leading={<row.icon aria-hidden />}
                    title={row.title}
                    detail={row.detail}
                    chosen={row === chosen}
                    trailing={
                      holders.length > 0 ? (
                        <Badge tone="agent">{holders.length === 1 ? holders[0]!.name : holders.length}</Badge>
                      ) : row.off ? (
                        <Badge>{t("off", "vypnuto")}</Badge>
                      ) : undefined
                    }
                    onPress={() => navigate("agents", "skills", ...row.route)}
                  />
                );
              }}
            />
          )}
          {shown.length === 0 && (
            <NoResults all={t("Show all", "Zobrazit vše")} onAll={() => setSearch("")}>
              {t("No matching skills.", "Žádná dovednost neodpovídá.")}
            </NoResults>
          )}
        </ListPane>
      }
    >
      {chosen ? (
        <>
          <PaneHeader
            back={{ label: t("All skills", "Všechny dovednosti"), onPress: () => navigate("agents", "skills") }}
            title={chosen.title}
            detail={chosen.group}
          >
            {null}
          </PaneHeader>
          <div className={css.chosen}>
            {chosen.detail && <p className={css.lead}>{chosen.detail}</p>}
            {chosen.skill ? (
              <BuiltInSkillPage key={chosen.title} skill={chosen.skill} />
            ) : (
              <UserSkill key={chosen.route[1]} path={chosen.route[1]!} found={value} />
            )}
          </div>
        </>
      ) : (
        <EmptyState
          title={t("Skills make agents better at one thing", "Dovednosti agenty v něčem zlepší")}
          action={
            <Button tone="main" onPress={() => navigate("agents", "skills", ...value.found[0]!.route)}>
              {t("View the first one", "Podívat se na první")}
            </Button>
          }
        >
          {counted(
            value.found.length,
            [
              "There is {0} skill. Read it, then give it to an agent.",
              "There are {0} skills. Read one, then give it to an agent.",
            ],
            [
              "Je tu {0} dovednost. Přečtěte si ji a dejte ji agentovi.",
              "Jsou tu {0} dovednosti. Přečtěte si jednu a dejte ji agentovi.",
              "Je tu {0} dovedností. Přečtěte si jednu a dejte ji agentovi.",
            ],
          )}
        </EmptyState>
      )}
      {adding && (
        <AddPlugin installed={value.catalog.claude.plugins} onClose={() => setAdding(false)} onAdded={reload} />
      )}
    </SplitPanes>
  );
}
