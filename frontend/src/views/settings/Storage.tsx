import { call } from "../../bridge/call";
import { useAsync } from "../../bridge/useAsync";
import { Button } from "../../components/Button";
import { Card, CardRow, Page, Problem, Section } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { notify } from "../../components/Toast";
import { formatBytes, t } from "../../texts";

interface SpaceReport {
  kinds: Partial<Record<"browserCaches" | "oldBackups" | "oldRestorePoints", { bytes: number; items: number }>>;
  freeable: number;
  total: number;
}

const kinds = {
  browserCaches: () => t("Browser caches", "Mezipaměti prohlížeče"),
  oldBackups: () => t("Backups other than the two newest", "Zálohy kromě dvou nejnovějších"),
  oldRestorePoints: () => t("Restore points older than 30 days", "Body obnovy starší než 30 dní"),
};

function Space() {
  const space = useAsync(async () => (await call("storage_space", { action: "usage" })) as SpaceReport, []);
  const free = async () => {
    const { freed, after } = (await call("storage_space", { action: "free" })) as { freed: number; after: SpaceReport };
    space.set(after);
    notify(t("{0} freed", "Uvolněno {0}", formatBytes(freed)));
  };
  const report = space.value;
  const freeable = (Object.keys(kinds) as (keyof typeof kinds)[]).filter((kind) => report?.kinds[kind]?.bytes);
  return (
    <Section
      title={t("Space", "Místo")}
      lead={
        report &&
        t(
          "Your workspace takes up {0} on this computer.",
          "Váš pracovní prostor zabírá na tomto počítači {0}.",
          formatBytes(report.total),
        )
      }
      actions={
        report &&
        report.freeable > 0 && (
          <Button tone="main" onPress={free}>
            {t("Free {0}", "Uvolnit {0}", formatBytes(report.freeable))}
          </Button>
        )
      }
    >
      {space.problem !== undefined && <Problem problem={space.problem} onRetry={space.reload} />}
      {!report && !space.problem && <BusyIndicator small label={t("Measuring…", "Měří se…")} />}
      {report && (
        <Card>
          {freeable.map((kind) => (
            <CardRow key={kind} title={kinds[kind]()}>
              {formatBytes(report.kinds[kind]!.bytes)}
            </CardRow>
          ))}
          {freeable.length === 0 && <CardRow title={t("Nothing to clean up", "Není co uklízet")} />}
        </Card>
      )}
    </Section>
  );
}

export default function Storage() {
  return (
    <Page title={t("Storage", "Úložiště")}>
      <Space />
    </Page>
  );
}
