import { Plus, X } from "lucide-react";
import { useState } from "react";
import type { Card } from "../../bridge/boards";
import { openLink } from "../../bridge/openLink";
import { IconButton } from "../../components/Button";
import { TextArea, TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { formatNumber, t } from "../../texts";
import { dayOptions, parseDayOptions, includeDayOption } from "../../texts/days";
import { OpenPageButton } from "./Card";
import { Colors } from "./Colors";
import css from "./boards.module.css";

interface Props {
  card: Card;
  /** The board's colors, which are suggested first. */
  palette?: readonly string[];
  onChange: (changes: Partial<Card>) => void;
}

const maxColors = 8;

function Swatches({ card: { colors = [] }, palette = [], onChange }: Props) {
  const next = palette.find((color) => !colors.includes(color)) ?? colors.at(-1) ?? "#8aa85c";
  const set = (index: number, color: string) => onChange({ colors: colors.with(index, color) });
  return (
    <div className={css.swatches}>
      {colors.map((color, index) => (
        <span key={index}>
          <input
            type="color"
            aria-label={t("Colour {0}", "Barva {0}", index + 1)}
            value={color}
            onChange={({ target }) => set(index, target.value)}
          />
          <IconButton
            size="small"
            icon={X}
            label={t("Remove {0}", "Odebrat {0}", color)}
            onPress={() => onChange({ colors: colors.toSpliced(index, 1) })}
          />
        </span>
      ))}
      {colors.length < maxColors && (
        <IconButton
          icon={Plus}
          label={t("Add a colour", "Přidat barvu")}
          onPress={() => onChange({ colors: [...colors, next] })}
        />
      )}
    </div>
  );
}

function Goal({ card: { due = "", next = "", progress = 0 }, onChange }: Props) {
  return (
    <>
      <TextField
        label={t("Next step", "Další krok")}
        maxLength={300}
        value={next}
        onChange={(next) => onChange({ next })}
      />
      <Select
        showLabel
        label={t("Due", "Termín")}
        value={due}
        options={includeDayOption(dayOptions(t("No day", "Bez termínu")), due)}
        createOptions={parseDayOptions}
        onChange={(due) => onChange({ due })}
      />
      <label className={css.progress}>
        {t("Progress", "Pokrok")}
        <input
          type="range"
          min={0}
          max={100}
          step={5}
          value={progress}
          onChange={({ target }) => onChange({ progress: Number(target.value) })}
        />
        <span>{formatNumber(progress / 100, { style: "percent" })}</span>
      </label>
    </>
  );
}

function Tags({ tags = [], onChange }: { tags?: string[]; onChange: (tags: string[]) => void }) {
  const [text, write] = useState(tags.join(", "));
  return (
    <TextField
      label={t("Tags", "Štítky")}
      placeholder={t("sea, summer", "moře, léto")}
      value={text}
      onChange={(text) => {
        write(text);
        onChange(
          text
            .split(",")
            .map((tag) => tag.trim())
            .filter(Boolean),
        );
      }}
    />
  );
}

/** Attribution of a photo, as its license requires. */
function Credit({ author, license, link }: NonNullable<Card["credit"]>) {
  if (!author && !license) return null;
  const words = [author, license.startsWith("BY") ? `CC ${license}` : license].filter(Boolean).join(", ");
  const text = t("Photo: {0}", "Foto: {0}", words);
  return (
    <small>
      {link ? (
        <a href={link} onClick={(event) => (event.preventDefault(), openLink(link))}>
          {text}
        </a>
      ) : (
        text
      )}
    </small>
  );
}

/** Form with everything that the user can change about a card, and its source. */
export function CardFields({ card, palette, onChange }: Props) {
  const { kind, title = "", note = "", source = "" } = card;
  const isShort = kind === "word" || kind === "quote" || kind === "colors";
  const hasNote = !isShort || card.note !== undefined; // agents can add a note to any card
  const label = {
    quote: t("Quote", "Citát"),
    word: t("Word", "Slovo"),
    goal: t("What do you want to achieve?", "Čeho chcete dosáhnout?"),
  }[kind as string];
  const Title = kind === "quote" ? TextArea : TextField;
  return (
    <div className={css.fields}>
      {kind === "colors" && <Swatches card={card} palette={palette} onChange={onChange} />}
      <Title
        label={label ?? t("Title", "Nadpis")}
        maxLength={200}
        value={title}
        onChange={(title: string) => onChange({ title })}
      />
      {kind === "quote" && (
        <TextField
          label={t("Who said it?", "Kdo to řekl?")}
          maxLength={120}
          value={source}
          onChange={(source) => onChange({ source })}
        />
      )}
      {hasNote && (
        <TextArea label={t("Note", "Poznámka")} maxLength={2000} value={note} onChange={(note) => onChange({ note })} />
      )}
      {kind === "goal" && <Goal card={card} onChange={onChange} />}
      <div className={css.sorting}>
        <TextField
          label={t("Area", "Oblast")}
          placeholder={t("Health", "Zdraví")}
          maxLength={60}
          value={card.area ?? ""}
          onChange={(area) => onChange({ area })}
        />
        <Tags key={card.id} tags={card.tags} onChange={(tags) => onChange({ tags })} />
      </div>
      {card.palette && <Colors colors={card.palette} />}
      {card.url && !card.unloaded && <OpenPageButton url={card.url} />}
      {card.credit && <Credit {...card.credit} />}
    </div>
  );
}
