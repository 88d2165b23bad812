import { ArrowUpRight } from "lucide-react";
import { type ReactNode, useState } from "react";
import { openLink } from "../../bridge/openLink";
import { serviceCatalog } from "../../bridge/serviceAccounts";
import { useAsync } from "../../bridge/useAsync";
import { Button } from "../../components/Button";
import { CopyButton } from "../../components/Code";
import { TextArea, TextField } from "../../components/Field";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import css from "./channels.module.css";
import type { SetupStep, Field } from "./connectionMethods";

/** Renders names of buttons, which are between `**`, in bold. */
const BoldButtonNames = ({ text }: { text: string }) =>
  text.split("**").map((part, index) => (index % 2 ? <strong key={index}>{part}</strong> : part));

interface Props {
  step: SetupStep;
  /** Rendered after the link to the page. `isDone` is false until the user has opened it. */
  children: (isDone: boolean) => ReactNode;
}

/** A step that the user has to do on another website. */
function ExternalStep({ step: { text, copy, page }, children }: Props) {
  const [isDone, setDone] = useState(!page);
  return (
    <>
      <p>
        <BoldButtonNames text={text} />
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
            tone={isDone ? "normal" : "main"}
            icon={ArrowUpRight}
            onPress={async () => {
              await openLink(page.url);
              setDone(true);
            }}
          >
            {t("Open the page of {0}", "Otevřít stránku {0}", page.name)}
          </Button>
        )}
        {children(isDone)}
      </div>
    </>
  );
}

export const ManualStep = ({ step, onNext }: { step: SetupStep; onNext: () => void }) => (
  <ExternalStep step={step}>
    {(isDone) => (
      <Button tone={isDone ? "main" : "normal"} onPress={onNext}>
        {t("Done, next", "Hotovo, dál")}
      </Button>
    )}
  </ExternalStep>
);

/** The permissions that the user is about to grant. */
function GrantedPermissions({ service }: { service: string }) {
  const { value } = useAsync(serviceCatalog, []);
  const scope = value?.services.find(({ id }) => id === service)?.scope;
  return scope && <p className={css.allows}>{explain(scope)}</p>;
}

interface LastProps {
  service: string;
  step: SetupStep;
  values: Record<string, string>;
  onChange: (values: Record<string, string>) => void;
  busy: boolean;
  /** The browser is open and waits for the user to sign in. */
  isWaiting: boolean;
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

function KeyField({ field, ...rest }: ValueProps) {
  const { label, placeholder, secret, long } = field;
  const given = { label, placeholder, ...rest, spellCheck: false, autoComplete: "off" };
  return long ? <TextArea {...given} maxRows={6} /> : <TextField {...given} type={secret ? "password" : "text"} />;
}

/** The last step: takes the keys and asks the service whose they are. */
export function LastStep({
  service,
  step,
  values,
  onChange,
  busy,
  isWaiting,
  problem,
  onConnect,
  onCancel,
}: LastProps) {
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
      <ExternalStep step={step}>{() => null}</ExternalStep>
      {fields.map((field, index) => (
        <KeyField
          key={field.name}
          autoFocus={index === 0}
          field={field}
          value={values[field.name] ?? ""}
          onChange={(value) => onChange({ [field.name]: value })}
        />
      ))}
      <GrantedPermissions service={service} />
      {problem !== undefined && <Problem problem={problem} />}
      <div className={css.buttons}>
        {isWaiting ? (
          <>
            <BusyIndicator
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
