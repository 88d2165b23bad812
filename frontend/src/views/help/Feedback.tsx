import { Paperclip } from "lucide-react";
import { useState } from "react";
import { call } from "../../bridge/call";
import { useDraft } from "../../bridge/drafts";
import { useAsync } from "../../bridge/useAsync";
import { workspaceCall } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { RadioGroup, Toggle } from "../../components/Choice";
import { TextArea, TextField } from "../../components/Field";
import { FileChip, fileName } from "../../components/FileChip";
import { Card, Page, Problem, Section } from "../../components/Page";
import { ScrollableText, PlainText } from "../../components/PlainText";
import { BusyIndicator } from "../../components/Progress";
import { notify } from "../../components/Toast";
import { removeSentText } from "../../components/removeSentText";
import { counted, t } from "../../texts";
import css from "./help.module.css";

declare module "../../bridge/commands" {
  interface Results {
    pending_feedback: number;
  }
}

interface Report {
  text: string;
  token: string;
}

/** The exact report to send, since nothing is sent unseen. Without `onLoaded`, it can only be saved. */
function ReportText({ onLoaded }: { onLoaded?: (report: Report) => void }) {
  const report = useAsync(async () => {
    const read = (await call("support_report", { action: "preview" })) as Report;
    onLoaded?.(read);
    return read;
  }, []);
  const save = async () => {
    const { path } = (await call("support_report", { action: "save", token: report.value!.token })) as {
      path: string | null;
    };
    if (path) notify(t("Saved as {0}", "Uloženo jako {0}", fileName(path)));
  };
  if (report.problem !== undefined) return <Problem problem={report.problem} onRetry={report.reload} />;
  if (!report.value) return <BusyIndicator small label={t("Writing the report…", "Zpráva se sestavuje…")} />;
  const text = <PlainText text={report.value.text} />;
  const saveAsFile = t("Save as a file", "Uložit jako soubor");
  if (!onLoaded)
    return (
      <div className={css.separateReport}>
        <Button tone="main" onPress={save}>
          {saveAsFile}
        </Button>
        {text}
      </div>
    );
  return (
    <div className={css.report}>
      <ScrollableText>{text}</ScrollableText>
      <Button size="small" onPress={save}>
        {saveAsFile}
      </Button>
    </div>
  );
}

const ratings = ["1", "2", "3", "4", "5"] as const;
type Rating = (typeof ratings)[number];

/** Page for versions without a contact address, in which a report can only be saved. */
function ReportOnly() {
  return (
    <Page
      title={t("Write to us", "Napište nám")}
      lead={t(
        "This version can't send messages. Save a report as a file and give it to whoever helps you with Tavrel.",
        "Tato verze zprávy neodesílá. Uložte hlášení jako soubor a dejte ho tomu, kdo vám s Tavrelem pomáhá.",
      )}
    >
      <ReportText />
    </Page>
  );
}

export default function Feedback() {
  const hasMaker = useAsync(() => workspaceCall("hasMaker", {}), []);
  if (hasMaker.value === undefined && hasMaker.problem === undefined)
    return <BusyIndicator small label={t("Loading…", "Načítá se…")} />;
  return hasMaker.value === false ? <ReportOnly /> : <FeedbackForm />;
}

function FeedbackForm() {
  const [message, setMessage] = useDraft("feedback");
  const [files, setFiles] = useState<string[]>([]);
  const [name, setName] = useState("");
  const [email, setEmail] = useState("");
  const [isReview, setIsReview] = useState(false);
  const [rating, setRating] = useState<Rating>("5");
  const [publish, setPublish] = useState(false);
  const [withReport, setWithReport] = useState(false);
  const [report, setReport] = useState<Report>();
  const [problem, setProblem] = useState<unknown>();
  const pendingCount = useAsync(() => call("pending_feedback"), []);

  const attach = async () => {
    const chosen = await call("choose_files", { purpose: "attachment" });
    setFiles((current) => [...new Set([...current, ...chosen])]);
  };
  const send = async () => {
    setProblem(undefined);
    const review = isReview ? { kind: "review", rating: Number(rating), publish } : { kind: "feedback" };
    const input = { message, files, name, email, ...review, withReport, previewToken: report?.token };
    try {
      const { status } = (await call("send_feedback", { input })) as { status: "sent" | "queued" };
      notify(
        status === "sent"
          ? t("Sent. Thank you!", "Odesláno. Děkujeme!")
          : t("Saved here. It will be sent later.", "Uloženo. Odešle se později."),
      );
      setMessage(removeSentText(message));
      setFiles((now) => now.filter((file) => !files.includes(file)));
      setWithReport(false);
      pendingCount.reload();
    } catch (error) {
      setProblem(error);
    }
  };

  return (
    <Page
      title={t("Write to us", "Napište nám")}
      lead={t("What works, what doesn't, and what you miss.", "Co funguje, co ne a co vám chybí.")}
    >
      <Section title={t("Your message", "Vaše zpráva")}>
        <TextArea
          hideLabel
          label={t("Your message", "Vaše zpráva")}
          value={message}
          onChange={setMessage}
          rows={6}
          maxLength={10_000}
        />
        <div className={css.files}>
          {files.map((path) => (
            <FileChip key={path} path={path} onRemove={() => setFiles(files.filter((other) => other !== path))} />
          ))}
          <Button size="small" icon={Paperclip} onPress={attach}>
            {t("Add a file", "Přidat soubor")}
          </Button>
        </div>
        <Card>
          <Toggle
            label={t("Include a report on this workspace", "Přiložit zprávu o tomto pracovním prostoru")}
            hint={t(
              "Versions, counts and what went wrong. Nothing that you or your agents wrote.",
              "Verze, počty a co se nepovedlo. Nic, co jste napsali vy nebo vaši agenti.",
            )}
            checked={withReport}
            onChange={(include) => {
              setReport(undefined);
              setWithReport(include);
            }}
          />
          {withReport && <ReportText onLoaded={setReport} />}
          <Toggle
            label={t("This is a review", "Je to hodnocení")}
            hint={t("Say how many stars Tavrel deserves.", "Řekněte, kolik hvězd si Tavrel zaslouží.")}
            checked={isReview}
            onChange={setIsReview}
          />
          {isReview && (
            <div className={css.review}>
              <RadioGroup
                label={t("Stars", "Hvězdy")}
                value={rating}
                options={ratings.map((value) => ({ value, label: `${value} ★` }))}
                onChange={setRating}
              />
              <Toggle label={t("You may publish it", "Smíte ho zveřejnit")} checked={publish} onChange={setPublish} />
            </div>
          )}
        </Card>
      </Section>
      <Section
        title={t("If you'd like a reply", "Chcete-li odpověď")}
        lead={t("Otherwise, leave these empty.", "Jinak nechte prázdné.")}
      >
        <div className={css.person}>
          <TextField label={t("Your name", "Vaše jméno")} value={name} onChange={setName} maxLength={80} />
          <TextField
            label={t("Your e-mail address", "Váš e-mail")}
            type="email"
            value={email}
            onChange={setEmail}
            maxLength={200}
          />
        </div>
      </Section>
      {problem !== undefined && <Problem problem={problem} />}
      <div className={css.send}>
        <Button tone="main" disabled={!message.trim() || (withReport && !report)} onPress={send}>
          {t("Send", "Odeslat")}
        </Button>
        {!!pendingCount.value && (
          <p>
            {counted(
              pendingCount.value,
              ["{0} message is waiting to be sent.", "{0} messages are waiting to be sent."],
              ["{0} zpráva čeká na odeslání.", "{0} zprávy čekají na odeslání.", "{0} zpráv čeká na odeslání."],
            )}
          </p>
        )}
      </div>
    </Page>
  );
}
