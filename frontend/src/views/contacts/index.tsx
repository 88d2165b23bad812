import { FileInput, MoreHorizontal, Plus, Save } from "lucide-react";
import { useMemo, useState } from "react";
import { call } from "../../bridge/call";
import { useWorkspace } from "../../bridge/workspace";
import type { ViewProps } from "../../frame/page";
import { navigate } from "../../frame/route";
import { Button, IconButton } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { SearchField } from "../../components/Field";
import { Initial } from "../../components/Initial";
import { Menu } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { ListPane, NoResults } from "../../components/Pane";
import { Row } from "../../components/Row";
import { SplitPanes } from "../../components/SplitPanes";
import { notify } from "../../components/Toast";
import { VirtualList } from "../../components/VirtualList";
import { counted, formatNumber, t, useLanguage } from "../../texts";
import { Person } from "./Person";
import {
  detailOf,
  exportContacts,
  importContacts,
  sortContacts,
  newContact,
  search,
  storedContacts,
  titleOf,
} from "./contacts";
import css from "./contacts.module.css";

async function exportAll(format: "csv" | "vcf") {
  const saved = await exportContacts(format);
  if (!saved) return;
  notify(t("Saved", "Uloženo"), {
    label: t("Open the folder", "Otevřít složku"),
    run: () => call("open_local", { path: saved.path, folder: true }),
  });
}

/** The people and companies to whom the user writes. `#/contacts/ID` opens one. */
export default function People({ rest: [id] }: ViewProps) {
  const stored = useWorkspace(({ settings }) => storedContacts(settings));
  const language = useLanguage();
  const entries = useMemo(() => sortContacts(stored), [stored, language]);
  const [query, setQuery] = useState("");
  const found = useMemo(() => search(entries, query), [entries, query]);
  const [problem, setProblem] = useState<unknown>();
  const isNew = id === "new";
  const fresh = useMemo(newContact, [isNew]);

  const importFile = async () => {
    setProblem(undefined);
    try {
      const outcome = await importContacts();
      if (!outcome) return;
      const { added, updated } = outcome;
      notify(
        added + updated === 0
          ? t("Everyone in this file was already here", "Všichni z tohoto souboru už tu byli")
          : updated === 0
            ? counted(
                added,
                ["{0} contact added", "{0} contacts added"],
                ["{0} kontakt přidán", "{0} kontakty přidány", "{0} kontaktů přidáno"],
              )
            : t("{0} new, {1} updated", "Nových: {0}, doplněných: {1}", formatNumber(added), formatNumber(updated)),
      );
    } catch (failure) {
      setProblem(failure);
    }
  };
  const importLabel = t("Import an address book", "Importovat adresář");
  const addLabel = t("New contact", "Nový kontakt");

  if (entries.length === 0 && !isNew) {
    return (
      <div className={css.first}>
        {problem !== undefined && <Problem problem={problem} />}
        <EmptyState
          title={t("Who do you write to?", "Komu píšete?")}
          action={
            <>
              <Button icon={FileInput} tone="main" onPress={importFile}>
                {importLabel}
              </Button>
              <Button icon={Plus} onPress={() => navigate("contacts", "new")}>
                {addLabel}
              </Button>
            </>
          }
        >
          {t(
            "Agents then know whom you mean, and how you address them. Google, Outlook, Apple and phones can save their contacts as a file.",
            "Agenti pak vědí, koho myslíte a jak ho oslovujete. Google, Outlook, Apple i telefony umějí uložit kontakty do souboru.",
          )}
        </EmptyState>
      </div>
    );
  }

  const chosen = isNew ? fresh : (found.find(({ contact }) => contact.id === id) ?? found[0])?.contact;
  return (
    <SplitPanes
      id="contacts"
      label={t("Width of the list", "Šířka seznamu")}
      narrow={id ? "main" : "side"}
      side={
        <ListPane
          label={t("Contacts", "Kontakty")}
          head={
            <>
              <SearchField
                label={t("Search contacts", "Hledat v kontaktech")}
                value={query}
                onChange={setQuery}
                onKeyDown={({ key }) => key === "Enter" && found[0] && navigate("contacts", found[0].contact.id)}
              />
              <Menu
                placement="bottom-end"
                items={[
                  { label: importLabel, icon: FileInput, onChoose: importFile },
                  null,
                  {
                    label: t("Save all as a table", "Uložit vše jako tabulku"),
                    icon: Save,
                    onChoose: () => exportAll("csv"),
                  },
                  {
                    label: t("Save all as vCards", "Uložit vše jako vCard"),
                    hint: t("For phones and mail programs", "Pro telefony a poštovní programy"),
                    icon: Save,
                    onChoose: () => exportAll("vcf"),
                  },
                ]}
              >
                <IconButton icon={MoreHorizontal} label={t("Import and save", "Import a uložení")} />
              </Menu>
              <IconButton icon={Plus} label={addLabel} onPress={() => (setQuery(""), navigate("contacts", "new"))} />
            </>
          }
          above={problem !== undefined && <Problem problem={problem} />}
        >
          {found.length === 0 ? (
            <NoResults all={t("Show all", "Zobrazit vše")} onAll={query ? () => setQuery("") : undefined}>
              {t("Nobody found", "Nikdo nenalezen")}
            </NoResults>
          ) : (
            <VirtualList
              rows
              hasFixedHeight
              estimate={57}
              label={t("Contacts", "Kontakty")}
              items={found}
              resetKey={query}
              identify={({ contact }) => contact.id}
              render={({ contact }) => (
                <Row
                  leading={<Initial name={titleOf(contact)} />}
                  title={titleOf(contact)}
                  detail={detailOf(contact)}
                  chosen={contact.id === chosen?.id}
                  onPress={() => navigate("contacts", contact.id)}
                />
              )}
            />
          )}
        </ListPane>
      }
    >
      {chosen && <Person key={chosen.id} contact={chosen} isNew={isNew} />}
    </SplitPanes>
  );
}
