import { call } from "../../bridge/call";
import type { Setting } from "../../bridge/records";
import { changeSetting, refreshWorkspace } from "../../bridge/workspace";
import { currentLanguage } from "../../texts";
import { normalizeText, splitWords } from "../../texts/textSearch";

const texts = ["name", "company", "role", "email", "phone", "note", "addressAs"] as const;

export interface Contact extends Record<(typeof texts)[number], string> {
  id: string;
  tags: string[];
}

/** A contact as it is stored. Other programs and earlier versions omit fields. */
type StoredContact = { id: string; tags?: unknown } & Partial<Record<(typeof texts)[number], unknown>>;

const row = "business-contacts";
const none: StoredContact[] = [];

export const storedContacts = (settings: readonly Setting[]): readonly StoredContact[] => {
  const items = settings.find(({ id }) => id === row)?.items;
  return Array.isArray(items) ? items : none;
};

export const parseTags = (text: string) =>
  text
    .split(/[,;]/)
    .map((tag) => tag.trim())
    .filter(Boolean);

const tagsOf = (tags: unknown): string[] => {
  if (typeof tags === "string") return parseTags(tags);
  return Array.isArray(tags) ? tags.filter((tag) => typeof tag === "string" && tag.trim()) : [];
};

function toContact(contact: StoredContact): Contact {
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  return {
    id: contact.id,
    tags: tagsOf(contact.tags),
    ...(Object.fromEntries(texts.map((name) => [name, text(contact[name])])) as Record<(typeof texts)[number], string>),
  };
}

export const newContact = (): Contact => toContact({ id: crypto.randomUUID() });

/** Returns the title of a contact. detailOf() returns the line below it. */
export const titleOf = ({ name, company, email, phone }: Contact) =>
  name.trim() || company.trim() || email.trim() || phone.trim();
export const detailOf = (contact: Contact) =>
  [contact.company, contact.role, contact.email, contact.phone].find(
    (text) => text.trim() && text !== titleOf(contact),
  );

export interface Entry {
  contact: Contact;
  /** Normalized texts for the search. In `title`, each word follows a space. */
  title: string;
  all: string;
}

/** Returns all contacts by name. */
export function sortContacts(stored: readonly StoredContact[]): Entry[] {
  const { compare } = new Intl.Collator(currentLanguage(), { numeric: true });
  return stored
    .filter((contact) => typeof contact?.id === "string")
    .map(toContact)
    .map((contact) => ({
      contact,
      title: ` ${normalizeText(titleOf(contact))}`,
      all: normalizeText([...texts.map((name) => contact[name]), ...contact.tags].join("\n")),
    }))
    .sort((left, right) => compare(titleOf(left.contact), titleOf(right.contact)));
}

/** Returns the contacts that contain all words. Those with names that begin with the words come first. */
export function search(entries: Entry[], text: string): Entry[] {
  const words = splitWords(text);
  if (words.length === 0) return entries;
  const found = entries.filter(({ all }) => words.every((word) => all.includes(word)));
  const begins = ({ title }: Entry) => words.every((word) => title.includes(` ${word}`));
  return [...found.filter(begins), ...found.filter((entry) => !begins(entry))];
}

const maxContacts = 2000;

/** Changes the list of contacts, which is stored as one record. */
const changeList = (change: (contacts: readonly StoredContact[]) => StoredContact[]) =>
  changeSetting(row, (stored) => ({ items: change(storedContacts([stored])) }));

export const saveContact = (contact: Contact, changes: Partial<Contact>) =>
  changeList((contacts) => {
    if (contacts.some(({ id }) => id === contact.id))
      return contacts.map((one) => (one.id === contact.id ? { ...one, ...changes } : one));
    if (contacts.length >= maxContacts) throw new Error("Tavrel keeps at most 2000 contacts");
    return [...contacts, { ...contact, ...changes }];
  });

/** Removes a contact. Returns a function that restores it. */
export async function removeContact(id: string): Promise<() => Promise<void>> {
  let removed: StoredContact | undefined;
  let place = 0;
  await changeList((contacts) => {
    place = contacts.findIndex((contact) => contact.id === id);
    removed = contacts[place];
    return contacts.filter((contact) => contact.id !== id);
  });
  return () =>
    changeList((contacts) =>
      removed ? [...contacts.slice(0, place), removed, ...contacts.slice(place)] : [...contacts],
    );
}

/** Returns null if the user chose no file. */
export async function importContacts(): Promise<{ added: number; updated: number } | null> {
  const outcome = await call("contacts_action", { action: "import", payload: {} });
  await refreshWorkspace();
  return outcome as { added: number; updated: number } | null;
}

export const exportContacts = async (format: "csv" | "vcf") =>
  (await call("contacts_action", { action: "export", payload: { format } })) as { path: string } | null;
