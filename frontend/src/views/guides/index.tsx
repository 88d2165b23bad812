import { ArrowLeft, PencilLine, UserRoundPlus } from "lucide-react";
import { Activity, useState } from "react";
import { usePromotionAgents } from "../../bridge/promotion";
import { beginMessage } from "../../frame/newMessage";
import type { ViewProps } from "../../frame/page";
import { go } from "../../frame/place";
import { Button } from "../../parts/Button";
import { SearchField } from "../../parts/Field";
import { HeadingsAbove, Markdown } from "../../parts/Markdown";
import { Menu } from "../../parts/Menu";
import { Page, Section } from "../../parts/Page";
import { agentOption } from "../../parts/options";
import { t, useLanguage } from "../../texts";
import { useHiring } from "../gallery/Hire";
import { readyMade } from "../gallery/readyMade";
import helpCss from "../help/help.module.css";
import { useProject } from "../library/project";
import css from "./guides.module.css";
import { type Guide, allGuides, findGuides, guideAddress, textOf } from "./guides";

/** Returns a function that begins a message to an agent about the project of this page. */
function useAsk() {
  const [project] = useProject();
  return (agent: string, message: string) => beginMessage(message, agent, project);
}

/** Button that has an agent follow the guide. Offers a choice if there are several, and hires one if there is none. */
function Doing({ guide }: { guide: Guide }) {
  const agents = usePromotionAgents();
  const hire = useHiring();
  const ask = useAsk();
  const begin = (agent: string) =>
    ask(
      agent,
      t(
        "Follow the guide “{0}” ({1}) for our business. ",
        "Pracuj podle návodu „{0}“ ({1}) pro naši firmu. ",
        guide.title,
        guide.id,
      ),
    );
  const [only] = agents;
  if (!only) {
    const fitting = readyMade().find(({ promotionKit }) => promotionKit)!;
    return (
      <Button tone="main" icon={UserRoundPlus} onPress={async () => begin(await hire(fitting))}>
        {t("Hire {0} for this", "Najmout na to: {0}", fitting.name)}
      </Button>
    );
  }
  if (agents.length === 1)
    return (
      <Button tone="main" icon={PencilLine} onPress={() => begin(only.id)}>
        {t("Let {0} do this", "Ať to udělá {0}", only.name)}
      </Button>
    );
  return (
    <Menu items={agents.map((agent) => ({ ...agentOption(agent), onChoose: () => begin(agent.id) }))}>
      <Button tone="main" icon={PencilLine}>
        {t("Let an agent do this", "Ať to udělá agent")}
      </Button>
    </Menu>
  );
}

function Reading({ guide }: { guide: Guide }) {
  const language = useLanguage();
  const [agent] = usePromotionAgents();
  return (
    <Page
      title={guide.title}
      actions={
        <>
          <Button icon={ArrowLeft} onPress={() => go("promotion", "guides")}>
            {t("All guides", "Všechny návody")}
          </Button>
          <Doing guide={guide} />
        </>
      }
    >
      {language !== "en" && (
        <p className={css.language}>
          {t("This guide is in English.", "Tento návod je v angličtině.")}{" "}
          {agent && t("{0} answers in your language.", "{0} odpovídá ve vašem jazyce.", agent.name)}
        </p>
      )}
      <HeadingsAbove value={0}>
        <Markdown typed text={textOf(guide)} />
      </HeadingsAbove>
    </Page>
  );
}

const first = () => [
  {
    id: "posting-schedule",
    gives: t("Which days, which photo, in half an hour a week", "Které dny a jaká fotka, za půl hodiny týdně"),
  },
  {
    id: "copy",
    gives: t("Texts that sound like you and not like advertising", "Texty, které znějí jako vy, ne jako reklama"),
  },
  {
    id: "product-photos",
    gives: t("A window, a plain wall, and three pictures", "Okno, holá zeď a tři snímky"),
  },
  {
    id: "google-business-profile",
    gives: t("Get found by hungry people around the corner", "Najdou vás ti, kdo mají hlad za rohem"),
  },
];

function NothingFound({ search }: { search: string }) {
  const [agent] = usePromotionAgents();
  const ask = useAsk();
  return (
    <div className={css.nothing}>
      <p>{t("Nothing about that yet. Try another word.", "O tom tu zatím nic není. Zkuste jiné slovo.")}</p>
      {agent && <Button onPress={() => ask(agent.id, search)}>{t("Ask {0}", "Zeptat se: {0}", agent.name)}</Button>}
    </div>
  );
}

function AllGuides() {
  useLanguage();
  const [search, setSearch] = useState("");
  const guides = allGuides();
  const found = findGuides(guides, search);
  const best = search.trim() && found[0]?.guides[0];
  const titleOf = (id: string) => guides.find((guide) => guide.id === id)?.title;
  return (
    <Page wide title={t("What would you like to do better?", "Co byste chtěli dělat líp?")}>
      <div className={helpCss.search}>
        <SearchField
          autoFocus
          label={t("Search the guides", "Hledat v návodech")}
          value={search}
          onChange={setSearch}
          onKeyDown={(event) => event.key === "Enter" && best && go("promotion", "guides", best.id)}
        />
      </div>
      {!search.trim() && (
        <ul role="list" className={css.first}>
          {first().map(({ id, gives }) => (
            <li key={id}>
              <a href={guideAddress(id)}>
                <strong>{titleOf(id)}</strong>
                <span>{gives}</span>
              </a>
            </li>
          ))}
        </ul>
      )}
      {found.length === 0 && <NothingFound search={search.trim()} />}
      <div className={helpCss.categories}>
        {found.map(({ name, guides }) => (
          <Section key={name} title={name}>
            <ul role="list">
              {guides.map(({ id, title }) => (
                <li key={id}>
                  <a href={guideAddress(id)}>{title}</a>
                </li>
              ))}
            </ul>
          </Section>
        ))}
      </div>
    </Page>
  );
}

/** While a guide is open, the list is hidden but keeps its state. */
export default function Guides({ rest: [topic = ""] }: ViewProps) {
  useLanguage();
  const guide = allGuides().find(({ id }) => id === topic);
  return (
    <>
      <Activity mode={guide ? "hidden" : "visible"}>
        <AllGuides />
      </Activity>
      {guide && <Reading key={guide.id} guide={guide} />}
    </>
  );
}
