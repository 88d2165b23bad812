import { ArrowUpRight } from "lucide-react";
import { type ReactNode, useState } from "react";
import { openLink } from "../../bridge/links";
import { serviceCatalog } from "../../bridge/services";
import { useAnswer } from "../../bridge/useAnswer";
import { Button } from "../../parts/Button";
import { CopyButton } from "../../parts/Code";
import { TextArea, TextField } from "../../parts/Field";
import { Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import css from "./channels.module.css";
import type { Doing, Field } from "./ways";

/** Renders names of buttons, which are between `**`, in bold. */
const Marked = ({ text }: { text: string }) =>
  text.split("**").map((part, index) => (index % 2 ? <strong key={index}>{part}</strong> : part));

interface Props {
  step: Doing;
  /** Rendered after the link to the page. `seen` is false until the user has opened it. */
  children: (seen: boolean) => ReactNode;
}

/** A step that the user has to do on another website. */
function Todo({ step: { text, copy, page }, children }: Props) {
  const [seen, setSeen] = useState(!page);
  return (
    <>
      <p>
        <Marked text={text} />
      </p>
      {copy && (
        <TextField
          readOnly
          label={copy.label}
          value={copy.text}
          onChange={() => undefined}
          end={<CopyButton text={copy.text} />}
        />
      )}
      <div className={css.buttons}>
        {page && (
          <Button
            tone={seen ? "normal" : "main"}
            icon={ArrowUpRight}
            onPress={async () => {
              await openLink(page.url);
              setSeen(true);
            }}
          >
            {t("Open the page of {0}", "Otevřít stránku {0}", page.name)}
          </Button>
        )}
        {children(seen)}
      </div>
    </>
  );
}

export const OneStep = ({ step, onNext }: { step: Doing; onNext: () => void }) => (
  <Todo step={step}>
    {(seen) => (
      <Button tone={seen ? "main" : "normal"} onPress={onNext}>
        {t("Done, next", "Hotovo, dál")}
      </Button>
    )}
  </Todo>
);

/** The permissions that the user is about to grant. */
function Allows({ service }: { service: string }) {
  const { value } = useAnswer(serviceCatalog, []);
  const scope = value?.services.find(({ id }) => id === service)?.scope;
  return scope && <p className={css.allows}>{explain(scope)}</p>;
}

interface LastProps {
  service: string;
  step: Doing;
  values: Record<string, string>;
  onChange: (values: Record<string, string>) => void;
  busy: boolean;
  /** The browser is open and waits for the user to sign in. */
  waits: boolean;
  problem?: unknown;
  onConnect: () => void;
  onCancel: () => void;
}

interface ValueProps {
  field: Field;
  value: string;
  autoFocus: boolean;
  onChange: (value: string) => void;
}

function Value({ field, ...rest }: ValueProps) {
  const { label, placeholder, secret, long } = field;
  const given = { label, placeholder, ...rest, spellCheck: false, autoComplete: "off" };
  return long ? <TextArea {...given} maxRows={6} /> : <TextField {...given} type={secret ? "password" : "text"} />;
}

/** The last step: takes the keys and asks the service whose they are. */
export function LastStep({ service, step, values, onChange, busy, waits, problem, onConnect, onCancel }: LastProps) {
  const fields = step.fields ?? [];
  const isFilled = fields.every(({ name }) => values[name]?.trim());
  return (
    <form
      className={css.last}
      onSubmit={(event) => {
        event.preventDefault();
        if (isFilled && !busy) onConnect();
      }}
    >
      <Todo step={step}>{() => null}</Todo>
      {fields.map((field, index) => (
        <Value
          key={field.name}
          autoFocus={index === 0}
          field={field}
          value={values[field.name] ?? ""}
          onChange={(value) => onChange({ [field.name]: value })}
        />
      ))}
      <Allows service={service} />
      {problem !== undefined && <Problem problem={problem} />}
      <div className={css.buttons}>
        {waits ? (
          <>
            <Working
              small
              label={t("Waiting for you to agree in the browser…", "Čeká se na váš souhlas v prohlížeči…")}
            />
            <Button onPress={onCancel}>{t("Cancel", "Zrušit")}</Button>
          </>
        ) : (
          <Button type="submit" tone="main" busy={busy} disabled={!isFilled}>
            {t("Connect", "Připojit")}
          </Button>
        )}
      </div>
    </form>
  );
}
