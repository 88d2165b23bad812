import { Plus } from "lucide-react";
import { useState } from "react";
import { useUnsaved } from "../../bridge/drafts";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { RadioGroup } from "../../components/Choice";
import { TextArea, TextField } from "../../components/Field";
import { Menu } from "../../components/Menu";
import { Page, Problem, Section } from "../../components/Page";
import { formatNumber, t } from "../../texts";
import css from "./contacts.module.css";
import {
  type Profile,
  type Question,
  optionalQuestions,
  maxTotalLength,
  maxAnswerLength,
  saveProfile,
  storedProfile,
} from "./profile";

const textOf = (value: unknown) => (typeof value === "string" ? value : "");

/** Form with what agents know about the user's business and its style of writing. */
export default function Business() {
  const stored = useWorkspace(({ settings }) => storedProfile(settings)) as Profile | undefined;
  const { draft, changes, change, discard } = useUnsaved<Profile>("contacts/business", stored ?? {}, true);
  const [problem, setProblem] = useState<unknown>();
  const [added, setAdded] = useState<string[]>([]);
  const isChanged = Object.entries(changes).some(([id, text]) => text !== textOf(stored?.[id]));

  const save = async () => {
    setProblem(undefined);
    try {
      await saveProfile(changes);
      discard(changes);
    } catch (failure) {
      setProblem(failure);
    }
  };

  const answer = ({ id, name, hint, long }: Question) => {
    const text = textOf(draft[id]);
    const isTruncated = text.trim().length > maxAnswerLength;
    const shared = {
      label: name(),
      hint: isTruncated
        ? t("Agents read the first {0} characters.", "Agenti čtou prvních {0} znaků.", formatNumber(maxAnswerLength))
        : hint?.(),
      value: text,
      autoFocus: id === added.at(-1),
      onChange: (text: string) => change({ [id]: text }),
    };
    return long ? <TextArea key={id} rows={2} {...shared} /> : <TextField key={id} {...shared} />;
  };
  const isShown = ({ id }: Question) => textOf(draft[id]).trim() !== "" || id in changes || added.includes(id);
  const missing = Object.values(optionalQuestions).flatMap((questions) => questions.filter((one) => !isShown(one)));
  const length = Object.values(draft).reduce(
    (sum, text) => sum + Math.min(textOf(text).trim().length, maxAnswerLength),
    0,
  );

  return (
    <Page
      title={t("Your business", "Vaše firma")}
      lead={t("Agents read this before they write for you.", "Agenti si to přečtou, než za vás něco napíšou.")}
      actions={
        <Button tone="main" disabled={!isChanged} onPress={save}>
          {t("Save", "Uložit")}
        </Button>
      }
    >
      {problem !== undefined && <Problem problem={problem} />}
      {length > maxTotalLength && (
        <Problem
          problem={t(
            "Agents read the first {0} characters of this page, and it is longer than that. Shorten what matters least.",
            "Agenti z této stránky čtou {0} znaků a je na ní víc. Zkraťte, na čem záleží nejméně.",
            formatNumber(maxTotalLength),
          )}
        />
      )}
      <Section title={t("How you write to customers", "Jak píšete zákazníkům")}>
        <div className={css.business}>
          <RadioGroup
            shape="cards"
            label={t("How you write to customers", "Jak píšete zákazníkům")}
            value={textOf(draft.formality)}
            options={[
              {
                value: "informal",
                label: t("Informally", "Tykáte si"),
                hint: t("“Hi Petr, your tea is on its way.”", "„Ahoj Petře, tvůj čaj je na cestě.“"),
              },
              {
                value: "formal",
                label: t("Formally", "Vykáte si"),
                hint: t(
                  "“Dear Mr Novotný, your order has been sent.”",
                  "„Dobrý den, pane Novotný, vaše objednávka je na cestě.“",
                ),
              },
            ]}
            onChange={(formality) => change({ formality })}
          />
          {answer({
            id: "voiceSamples",
            name: () => t("A text that sounds like you", "Text, který zní jako vy"),
            hint: () =>
              t(
                "Paste a letter or a post that you like. Agents match its style.",
                "Vložte dopis nebo příspěvek, který se vám líbí. Agenti se drží jeho stylu.",
              ),
            long: true,
          })}
          {optionalQuestions.voice.filter(isShown).map(answer)}
        </div>
      </Section>
      <Section title={t("What you do", "Co děláte")}>
        <div className={css.business}>
          <div className={css.pair}>
            {answer({ id: "name", name: () => t("Name", "Název") })}
            {answer({ id: "web", name: () => t("Website", "Web") })}
          </div>
          {answer({ id: "about", name: () => t("What you sell, and to whom", "Co prodáváte a komu"), long: true })}
          {optionalQuestions.work.filter(isShown).map(answer)}
        </div>
      </Section>
      <Section title={t("Rules for agents", "Čeho se agenti musí držet")}>
        <div className={css.business}>
          {answer({ id: "never", name: () => t("Never say or promise", "Nikdy neříkat a neslibovat"), long: true })}
          {optionalQuestions.rules.filter(isShown).map(answer)}
          {missing.length > 0 && (
            <div>
              <Menu
                placement="top-start"
                items={missing.map(({ id, name }) => ({
                  label: name(),
                  onChoose: () => setAdded([...added, id]),
                }))}
              >
                <Button icon={Plus}>{t("Add something else", "Přidat něco dalšího")}</Button>
              </Menu>
            </div>
          )}
        </div>
      </Section>
    </Page>
  );
}
