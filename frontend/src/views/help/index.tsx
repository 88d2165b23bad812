import { ArrowLeft } from "lucide-react";
import { useState } from "react";
import { useAsync } from "../../bridge/useAsync";
import { linkTo, navigate } from "../../frame/route";
import type { ViewProps } from "../../frame/page";
import { Button } from "../../components/Button";
import { SearchField } from "../../components/Field";
import { Page, Problem, Section } from "../../components/Page";
import { Steps } from "../../components/Steps";
import { t, useLanguage } from "../../texts";
import { type Guide, type Topic, loadGuide, parseStep, searchGuide } from "./guide";
import css from "./help.module.css";

function Step({ text }: { text: string }) {
  return parseStep(text).map(({ text, href }, index) => {
    if (index % 2 === 0) return text;
    return <strong key={index}>{href ? <a href={href}>{text}</a> : text}</strong>;
  });
}

function TopicPage({ topic, category }: { topic: Topic; category?: string }) {
  return (
    <Page
      title={topic.t}
      lead={category}
      actions={
        <Button icon={ArrowLeft} onPress={() => navigate("help")}>
          {t("All topics", "Všechna témata")}
        </Button>
      }
    >
      <Steps steps={topic.s.map((step) => ({ title: <Step key={step} text={step} /> }))} />
      {topic.n && (
        <p className={css.note}>
          <Step text={topic.n} />
        </p>
      )}
    </Page>
  );
}

function Topics({ guide }: { guide: Guide }) {
  const [search, setSearch] = useState("");
  const found = searchGuide(guide, search);
  return (
    <Page title={t("How can we help?", "S čím pomůžeme?")}>
      <div className={css.search}>
        <SearchField
          autoFocus
          label={t("Search the guide", "Hledat v nápovědě")}
          value={search}
          onChange={setSearch}
          onKeyDown={(event) => event.key === "Enter" && found[0] && navigate("help", found[0][0])}
        />
      </div>
      {found.length === 0 && (
        <p className={css.note}>
          {t("Nothing about that yet. Try another word.", "O tom tu zatím nic není. Zkuste jiné slovo.")}
        </p>
      )}
      <div className={css.categories}>
        {Object.entries(guide.cats).map(([category, name]) => {
          const topics = found.filter(([, topic]) => topic.category === category);
          if (topics.length === 0) return null;
          return (
            <Section key={category} title={name}>
              <ul role="list">
                {topics.map(([id, topic]) => (
                  <li key={id}>
                    <a href={linkTo("help", id)}>{topic.t}</a>
                  </li>
                ))}
              </ul>
            </Section>
          );
        })}
      </div>
    </Page>
  );
}

export default function Help({ rest: [id = ""] }: ViewProps) {
  const language = useLanguage();
  const { value: guide, problem, reload } = useAsync(() => loadGuide(language), [language]);
  if (problem !== undefined) return <Problem problem={problem} onRetry={reload} />;
  if (!guide) return null;
  const topic = guide.a[id];
  return topic ? <TopicPage topic={topic} category={guide.cats[topic.category]} /> : <Topics guide={guide} />;
}
