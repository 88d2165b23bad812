import { Quote, Trash2 } from "lucide-react";
import type { Setting } from "../../bridge/records";
import { refreshWorkspace, saveRecord, useWorkspace, workspaceCall } from "../../bridge/workspace";
import { IconButton } from "../../components/Button";
import { Section } from "../../components/Page";
import { Row } from "../../components/Row";
import { notify } from "../../components/Toast";
import { t } from "../../texts";
import { ShortList } from "./ShortList";

/** A quote from a customer, and whether it may be published. */
interface Reference extends Setting {
  kind: "promo-reference";
  projectId: string;
  quote: string;
  author?: string;
  source?: string;
  consent?: boolean;
}

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    deleteReference: { payload: { id: string }; result: true };
  }
}

const isReference = (row: Setting): row is Reference => row.kind === "promo-reference";

async function remove(reference: Reference) {
  await workspaceCall("deleteReference", { id: reference.id });
  await refreshWorkspace();
  notify(t("Forgotten", "Zapomenuto"), {
    label: t("Undo", "Vrátit zpět"),
    run: () => saveRecord("settings", reference),
  });
}

/** Quotes from customers that agents have noted for posts and pages. */
export function CustomerQuotes({ project }: { project: string }) {
  const references = useWorkspace(({ settings }) => settings.filter(isReference)).filter(
    ({ projectId }) => projectId === project,
  );
  if (references.length === 0) return null;
  return (
    <Section title={t("What customers said", "Co řekli zákazníci")}>
      <ShortList
        items={references}
        render={(reference) => (
          <Row
            key={reference.id}
            leading={<Quote aria-hidden />}
            title={reference.quote}
            detail={[
              reference.author,
              reference.source,
              reference.consent ? t("may be published", "smí se zveřejnit") : t("not to be published", "nezveřejňovat"),
            ]
              .filter(Boolean)
              .join(" · ")}
            actions={
              <IconButton
                size="small"
                icon={Trash2}
                label={t("Forget it", "Zapomenout")}
                onPress={() => remove(reference)}
              />
            }
          />
        )}
      />
    </Section>
  );
}
