import { ArrowLeft, PencilLine, UserRoundPlus } from "lucide-react";
import { Activity, useState } from "react";
import { usePromotionAgents } from "../../bridge/promotion";
import { prepareMessage } from "../../frame/newMessage";
import type { ViewProps } from "../../frame/page";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { SearchField } from "../../components/Field";
import { HeadingLevelContext, Markdown } from "../../components/Markdown";
import { Menu } from "../../components/Menu";
import { Page, Section } from "../../components/Page";
import { agentOption } from "../../components/options";
import { t, useLanguage } from "../../texts";
import { useHireAgent } from "../gallery/Hire";
import { presetAgents } from "../gallery/presetAgents";
import helpCss from "../help/help.module.css";
import { usePromotedProject } from "../library/project";
import css from "./guides.module.css";
import { type Guide, allGuides, findGuides, guideUrl, textOf } from "./guides";

/** Returns a function that begins a message to an agent about the project of this page. */
function useAskAgent() {
  const [project] = usePromotedProject();
  return (agent: string, message: string) => prepareMessage(message, agent, project);
}

/** Button that has an agent follow the guide. Offers a choice if there are several, and hires one if there is none. */
function FollowGuideButton({ guide }: { guide: Guide }) {
  const agents = usePromotionAgents();
  const hire = useHireAgent();
  const ask = useAskAgent();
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
    const preset = presetAgents().find(({ promotionKit }) => promotionKit)!;
    return (
      <Button tone="main" icon={UserRoundPlus} onPress={async () => begin(await hire(preset))}>
        {t("Hire {0} for this", "Najmout na to: {0}", preset.name)}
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

function GuidePage({ guide }: { guide: Guide }) {
  const language = useLanguage();
  const [agent] = usePromotionAgents();
  return (
    <Page
      title={guide.title}
      actions={
        <>
          <Button icon={ArrowLeft} onPress={() => navigate("promotion", "guides")}>
            {t("All guides", "Všechny návody")}
          </Button>
          <FollowGuideButton guide={guide} />
        </>
      }
    >
      {language !== "en" && (
        <p className={css.language}>
          {t("This guide is in English.", "Tento návod je v angličtině.")}{" "}
          {agent && t("{0} answers in your language.", "{0} odpovídá ve vašem jazyce.", agent.name)}
        </p>
      )}
      <HeadingLevelContext value={0}>
        <Markdown keepLineBreaks text={textOf(guide)} />
      </HeadingLevelContext>
    </Page>
  );
}

const suggestedGuides = () => [
  {
    id: "posting-schedule",
    benefit: t("Which days, which photo, in half an hour a week", "Které dny a jaká fotka, za půl hodiny týdně"),
  },
  {
    id: "copy",
    benefit: t("Texts that sound like you and not like advertising", "Texty, které znějí jako vy, ne jako reklama"),
  },
  {
    id: "product-photos",
    benefit: t("A window, a plain wall, and three pictures", "Okno, holá zeď a tři snímky"),
  },
  {
    id: "google-business-profile",
    benefit: t("Get found by hungry people around the corner", "Najdou vás ti, kdo mají hlad za rohem"),
  },
];

function NothingFound({ search }: { search: string }) {
  const [agent] = usePromotionAgents();
  const ask = useAskAgent();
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
          onKeyDown={(event) => event.key === "Enter" && best && navigate("promotion", "guides", best.id)}
        />
      </div>
      {!search.trim() && (
        <ul role="list" className={css.first}>
          {suggestedGuides().map(({ id, benefit }) => (
            <li key={id}>
              <a href={guideUrl(id)}>
                <strong>{titleOf(id)}</strong>
                <span>{benefit}</span>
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
                  <a href={guideUrl(id)}>{title}</a>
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
      {guide && <GuidePage key={guide.id} guide={guide} />}
    </>
  );
}
