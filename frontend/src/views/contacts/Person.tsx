import { MessageCircle, MoreHorizontal, Trash2 } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { useAgentsByLastUse } from "../../bridge/agentOrder";
import { useUnsaved } from "../../bridge/drafts";
import { prepareMessage } from "../../frame/newMessage";
import { navigate, deferNavigation } from "../../frame/route";
import { Button, IconButton } from "../../components/Button";
import { TextArea, TextField } from "../../components/Field";
import { Menu } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { PaneHeader } from "../../components/Pane";
import { notify } from "../../components/Toast";
import { t } from "../../texts";
import { type Contact, parseTags, removeContact, saveContact, titleOf } from "./contacts";
import css from "./contacts.module.css";

function useMessageTo(contact: Contact) {
  const [agent] = useAgentsByLastUse();
  return () => {
    const name = titleOf(contact);
    const company = contact.company.trim();
    const who = company && company !== name ? `${name} (${company})` : name;
    prepareMessage(t("Write to {0}: ", "Napiš zprávu, adresát {0}: ", who), agent?.id);
  };
}

/** A contact, which can always be edited. */
export function Person({ contact, isNew }: { contact: Contact; isNew: boolean }) {
  const stored = { ...contact, tags: contact.tags.join(", ") };
  const { draft, changes, change, discard } = useUnsaved(`contacts/${isNew ? "new" : contact.id}`, stored, true);
  const [problem, setProblem] = useState<unknown>();
  const writeTo = useMessageTo(contact);
  const isIdentified = [draft.name, draft.company, draft.email, draft.phone].some((text) => text.trim());
  const isChanged = Object.entries(changes).some(([name, value]) => value !== stored[name as keyof Contact]);

  const save = async () => {
    const continueTo = deferNavigation();
    setProblem(undefined);
    try {
      const { tags, ...texts } = changes;
      await saveContact(contact, tags === undefined ? texts : { ...texts, tags: parseTags(tags) });
      discard(changes);
      if (isNew) continueTo("contacts", contact.id);
    } catch (failure) {
      setProblem(failure);
    }
  };
  const remove = async () => {
    const continueTo = deferNavigation();
    const restore = await removeContact(contact.id);
    discard();
    continueTo("contacts");
    notify(t("{0} was removed", "{0} už v kontaktech není", titleOf(contact)), {
      label: t("Undo", "Vrátit zpět"),
      run: restore,
    });
  };
  const press = ({ key, target }: KeyboardEvent) => {
    if (key === "Enter" && target instanceof HTMLInputElement && isChanged && isIdentified) void save();
  };
  const field = (name: Exclude<keyof typeof stored, "id">) => ({
    value: draft[name],
    onChange: (value: string) => change({ [name]: value }),
  });

  return (
    <section className={css.person}>
      <PaneHeader
        back={{ label: t("All contacts", "Všechny kontakty"), onPress: () => navigate("contacts") }}
        title={isNew ? t("New contact", "Nový kontakt") : titleOf(contact)}
        detail={[contact.role, contact.company !== titleOf(contact) && contact.company].filter(Boolean).join(" · ")}
      >
        {isNew || isChanged ? (
          <>
            <Button onPress={() => (discard(), isNew && navigate("contacts"))}>{t("Cancel", "Zrušit")}</Button>
            <Button tone="main" disabled={!isIdentified} onPress={save}>
              {t("Save", "Uložit")}
            </Button>
          </>
        ) : (
          <Button icon={MessageCircle} tone="main" onPress={writeTo}>
            {t("Write with an agent", "Napsat s agentem")}
          </Button>
        )}
        {!isNew && (
          <Menu
            placement="bottom-end"
            items={[{ label: t("Remove", "Odebrat"), icon: Trash2, danger: true, onChoose: remove }]}
          >
            <IconButton icon={MoreHorizontal} label={t("More for {0}", "Další možnosti: {0}", titleOf(contact))} />
          </Menu>
        )}
      </PaneHeader>
      <div onKeyDown={press}>
        {problem !== undefined && <Problem problem={problem} />}
        <div className={css.fields}>
          <div>
            <TextField autoFocus={isNew} label={t("Full name", "Jméno")} {...field("name")} />
            <TextField
              label={t("How you address them", "Jak je oslovujete")}
              placeholder={t("“Dear Peter” or “Hi Pete”", "„Vážený pane Petře“ nebo „Ahoj Petře“")}
              {...field("addressAs")}
            />
            <TextField label={t("Company", "Firma")} {...field("company")} />
          </div>
          <div>
            <TextField inputMode="email" label={t("E-mail", "E-mail")} {...field("email")} />
            <TextField inputMode="tel" label={t("Phone", "Telefon")} {...field("phone")} />
            <TextField label={t("What they do there", "Co tam dělají")} {...field("role")} />
          </div>
        </div>
        <TextArea label={t("What agents should know", "Co mají agenti vědět")} {...field("note")} />
        <TextField
          label={t("Labels", "Štítky")}
          placeholder={t("customer, wholesale", "zákazník, velkoobchod")}
          {...field("tags")}
        />
      </div>
    </section>
  );
}
