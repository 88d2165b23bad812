/** Address book of the stand-in back end. An import adds two people. */
import type { Workspace } from "./standInBackEnd";

const person = (id: string, name: string, company = "", more = {}) => ({ id, name, company, tags: [], ...more });

export const contacts = () => ({
  id: "business-contacts",
  items: [
    person("petr", "Petr Novotný", "Hotel Slavia", {
      role: "Head of restaurant",
      email: "petr.novotny@slavia.example",
      phone: "+420 602 118 337",
      addressAs: "Hi Petr, we are on first names",
      note: "Orders every second month, wants the invoice in English. Prefers the morning for calls.",
      tags: ["customer", "wholesale"],
    }),
    person("alena", "Alena Horáková", "Café Na Rohu"),
    person("buerkle", "", "Bürkle & Söhne GmbH", { email: "bestellung@buerkle.example" }),
    person("maria", "Dr. Maria-Magdalena von Oppeln-Bronikowski", "Städtisches Museum"),
    person("filip", "Filip Dvořák", "Print shop Dvořák"),
    person("jakub", "Jakub Veselý", "", { phone: "+420 723 555 019", tags: "customer; late payer" }),
  ],
});

const imported = [
  person("sophie", "Sophie Lambert", "Maison du Thé", { email: "sophie@maison.example" }),
  person("zuzana", "Zuzana Králová", "Café Na Rohu"),
];

const actions: Record<string, (payload: any, workspace: Workspace) => unknown> = {
  import: (_, { records }) => {
    const settings = (records.settings ??= []);
    const row = settings.find(({ id }) => id === "business-contacts") ?? { id: "business-contacts", items: [] };
    const items = [...row.items, ...imported];
    records.settings = [...settings.filter((one) => one !== row), { ...row, items }];
    return { found: imported.length, added: imported.length, updated: 0, items };
  },
  export: ({ format }) => ({ path: `/home/me/kontakty.${format}`, count: 6 }),
};

export const contactCommands = {
  contacts_action: ({ action, payload }: any, workspace: Workspace) => actions[action]!(payload, workspace),
};
