import { BookMarked, BookmarkPlus, Trash2 } from "lucide-react";
import type { WriteText } from "../../bridge/drafts";
import type { Setting } from "../../bridge/records";
import { changeSetting, useWorkspace } from "../../bridge/workspace";
import { IconButton } from "../../components/Button";
import { Menu, type MenuItem } from "../../components/Menu";
import { notify } from "../../components/Toast";
import { t } from "../../texts";

/** A request that the user sends repeatedly. */
interface Template {
  id: string;
  text: string;
}

const row = "prompt-templates";

const itemsOf = (settings: readonly Setting[]): Partial<Template>[] => {
  const items = settings.find(({ id }) => id === row)?.items;
  return Array.isArray(items) ? items : [];
};

const change = (next: (items: Partial<Template>[]) => Partial<Template>[]) =>
  changeSetting(row, (stored) => ({ items: next(itemsOf([stored])) }));

async function saveTemplate(text: string) {
  await change((items) => [{ id: crypto.randomUUID(), text }, ...items]);
  notify(
    t(
      "Saved. You'll find it in this menu wherever you write.",
      "Uloženo. Najdete to v této nabídce, ať píšete kdekoli.",
    ),
  );
}

async function remove(template: Template) {
  await change((items) => items.filter(({ id }) => id !== template.id));
  notify(t("Template removed", "Šablona odebrána"), {
    label: t("Undo", "Vrátit zpět"),
    run: () => change((items) => [template, ...items]),
  });
}

const firstLine = (text: string) => {
  const line = text.trim().split("\n", 1)[0]!;
  return line.length > 80 ? `${line.slice(0, 79)}…` : line;
};

/** Menu of request templates. The current text can be saved as a template, or removed if it is one. */
export function Templates({ text, onChange }: { text: string; onChange: WriteText }) {
  const templates = useWorkspace(({ settings }) => itemsOf(settings)).filter(
    (item): item is Template => typeof item?.text === "string",
  );
  const written = text.trim();
  const known = templates.find((template) => template.text === written);
  const choices: MenuItem[] = templates.map((template) => ({
    label: firstLine(template.text),
    onChoose: () => onChange((before) => (before.trim() ? `${before.trimEnd()}\n\n${template.text}` : template.text)),
  }));
  const isFirst = templates.length === 0;
  const last: MenuItem = known
    ? { label: t("Remove this template", "Odebrat tuto šablonu"), icon: Trash2, onChoose: () => remove(known) }
    : {
        label:
          isFirst && !written
            ? t("Write the first template", "Napsat první šablonu")
            : t("Save this text as a template", "Uložit napsané jako šablonu"),
        hint: isFirst
          ? t(
              "A template is a request that you send again and again. Write it, then save it in this menu.",
              "Šablona je požadavek, který posíláte opakovaně. Napište ho a pak ho v této nabídce uložte.",
            )
          : undefined,
        icon: BookmarkPlus,
        disabled: !isFirst && !written,
        onChoose: () => (written ? saveTemplate(written) : undefined), // the text field gets the focus after each choice
      };
  return (
    <Menu placement="top-start" items={choices.length > 0 ? [...choices, null, last] : [last]}>
      <IconButton icon={BookMarked} label={t("Request templates", "Šablony požadavků")} />
    </Menu>
  );
}
