import { type FormEvent, useEffect, useState } from "react";
import { Button } from "../../components/Button";
import { TextField } from "../../components/Field";
import { report } from "../../components/Toast";
import { t } from "../../texts";
import { type Question, browserAction } from "./browser";
import css from "./browser.module.css";

function acceptLabel({ kind }: Question): string {
  if (kind === "signin") return t("Sign in", "Přihlásit");
  if (kind === "beforeunload") return t("Leave", "Odejít");
  return kind === "crash" ? t("Reload", "Načíst znovu") : t("OK", "OK");
}

function questionText({ kind, message, site }: Question): string | undefined {
  if (kind === "signin") return t("{0} asks for a name and a password.", "{0} chce jméno a heslo.", site ?? "");
  if (kind === "crash") return t("This page has stopped working.", "Tahle stránka přestala fungovat.");
  if (kind !== "beforeunload") return message;
  return t("What you have written on this page will be lost.", "O to, co jste na této stránce napsali, přijdete.");
}

/** A question of the web page, such as a sign-in. Covers only the page, since that must not block the app. */
export function PageQuestion({ agentId, question }: { agentId: string; question: Question }) {
  const { id, kind } = question;
  const [text, setText] = useState(question.text ?? "");
  const [name, setName] = useState("");
  const [password, setPassword] = useState("");
  const answer = (accept: boolean) => browserAction("answer", agentId, { id, accept, text, name, password });
  useEffect(() => {
    if (kind === "files") void answer(true).catch(report);
  }, [id]);
  const [focusedBefore] = useState(() => document.activeElement as HTMLElement | null);
  useEffect(
    () => () => queueMicrotask(() => document.activeElement === document.body && focusedBefore?.focus()),
    [focusedBefore],
  );
  if (kind === "files") return null;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void answer(true).catch(report);
  };
  return (
    <div className={css.question}>
      <form role="alertdialog" aria-label={t("The page asks", "Stránka se ptá")} onSubmit={submit}>
        <p>{questionText(question)}</p>
        {kind === "prompt" && (
          <TextField hideLabel autoFocus label={t("Answer", "Odpověď")} value={text} onChange={setText} />
        )}
        {kind === "signin" && (
          <>
            <TextField autoFocus label={t("User name", "Uživatelské jméno")} value={name} onChange={setName} />
            <TextField type="password" label={t("Password", "Heslo")} value={password} onChange={setPassword} />
          </>
        )}
        <footer>
          {kind !== "alert" && kind !== "crash" && (
            <Button onPress={() => answer(false)}>{t("Cancel", "Zrušit")}</Button>
          )}
          <Button type="submit" tone="main" autoFocus={kind !== "prompt" && kind !== "signin"}>
            {acceptLabel(question)}
          </Button>
        </footer>
      </form>
    </div>
  );
}
