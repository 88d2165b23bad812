import { t } from "../../texts";

interface PackSkill {
  name: string;
  /** Instructions for the agent, in English like those of the built-in skills. */
  instructions: string;
}

export interface Pack {
  id: string;
  name: string;
  summary: string;
  skills: PackSkill[];
}

/** Returns the packs of skills, one for each role. */
export const packs = (): Pack[] => [
  {
    id: "office",
    name: t("Office", "Kancelář"),
    summary: t("Letters, appointments and filing", "Dopisy, termíny a pořádek v dokumentech"),
    skills: [
      {
        name: t("Formal letters", "Úřední dopisy"),
        instructions:
          "1. Find out who writes to whom, about which case (number, date), and what should happen.\n2. Open with the matter in one sentence. State the facts in order, then the request and a date.\n3. Use the form of address and the layout that are usual in the recipient's country.\n4. List the enclosures. Mark anything you do not know as [MISSING: …] and say so below the letter.\nNever state a legal claim that the user has not confirmed, and never send the letter.",
      },
      {
        name: t("Finding a meeting time", "Hledání termínu"),
        instructions:
          "1. Collect who must be there, how long it takes, and the time zones.\n2. Offer three concrete times with weekday, date and zone, the best one first.\n3. Write a message that can be answered with one number.\n4. After the answer, give the final time, the place or link, and what to prepare.\nDo not book or cancel anything unless you were asked to.",
      },
      {
        name: t("Naming files", "Pojmenování souborů"),
        instructions:
          "Name files as YYYY-MM-DD sender subject, in the user's language, without special characters. Take the date from the document, not from the file. Put versions at the end as v2, v3. Show a table of old and new names and wait for a yes before you rename.",
      },
    ],
  },
  {
    id: "sales",
    name: t("Sales", "Obchod"),
    summary: t("Offers, follow-ups and objections", "Nabídky, připomenutí a námitky"),
    skills: [
      {
        name: t("Preparing a call", "Příprava na hovor"),
        instructions:
          "Make one page: who the person is and what their company does (with sources), what was said and promised before, three questions that show whether the offer fits, the likely objection with an honest answer, and the one result the call should have. Leave out guesses about private matters.",
      },
      {
        name: t("Following up", "Připomenutí nabídky"),
        instructions:
          "Write at most five sentences. Refer to the last contact by date and subject, add one new useful thing (an answer, an example, a smaller variant), and end with a question that can be answered in one line. After the second message without an answer, offer to close the matter kindly. Never pretend urgency.",
      },
      {
        name: t("Answering objections", "Odpovědi na námitky"),
        instructions:
          "Repeat the objection fairly in one sentence. Ask what is behind it when it is vague. Answer with a fact, a number or a reference, not with pressure. If the customer is right, say so and offer what does fit. Note objections that come up often for the user.",
      },
    ],
  },
  {
    id: "finance",
    name: t("Finance", "Finance"),
    summary: t("Cash flow, reminders and month-end", "Hotovost, upomínky a konec měsíce"),
    skills: [
      {
        name: t("Cash forecast", "Výhled hotovosti"),
        instructions:
          "Build a table of the next 13 weeks: opening balance, expected income, fixed costs, variable costs, taxes, closing balance. Take dates from real invoices and contracts. Mark each number as certain, likely or assumed. Name the first week in which the balance falls below the limit, and two measures that would prevent it.",
      },
      {
        name: t("Payment reminders", "Upomínky plateb"),
        instructions:
          "Check first that the invoice is really unpaid. First reminder: friendly, as if it was overlooked, with number, amount, due date and payment details. Second: factual, with a new date. Third: firm, with the consequence that the user has approved. Never threaten, never charge a fee that the contract does not name, never send without a yes.",
      },
      {
        name: t("Month-end closing", "Uzavření měsíce"),
        instructions:
          "Work through a list: all bank movements have a document, all invoices are entered, open items are matched, VAT adds up, unusual amounts are explained. Output what is missing, sorted by who has to supply it, with a ready message for each. Book nothing yourself.",
      },
    ],
  },
  {
    id: "software",
    name: t("Software", "Software"),
    summary: t("Plans, tests and clear reports", "Plány, testy a jasné zprávy"),
    skills: [
      {
        name: t("Small steps", "Malé kroky"),
        instructions:
          "Before you change code, read how the project already solves similar things and follow that. Split the task into steps that each leave the program working. After each step run the tests that cover it. Touch nothing that the task does not need. If you find another problem, note it and go on.",
      },
      {
        name: t("Tests that catch bugs", "Testy, které něco odhalí"),
        instructions:
          "Write a test for behaviour that somebody relies on, not for the way it is written. Name it after the promise. Cover the usual case, the border and the failure. See it fail once with a deliberately broken line. No waiting for a time, no network, no dependence on order. Few strong tests beat many weak ones.",
      },
      {
        name: t("Bug reports", "Hlášení chyb"),
        instructions:
          "Write: what was done (numbered steps from a clean start), what was expected, what happened instead (exact words of the message), how often, and on which version. Reduce the steps until none can be left out. Attach the smallest file that shows it. Remove names, keys and customer data.",
      },
    ],
  },
  {
    id: "marketing",
    name: t("Marketing", "Marketing"),
    summary: t("Posts, plans and honest claims", "Příspěvky, plány a poctivá tvrzení"),
    skills: [
      {
        name: t("A month of posts", "Příspěvky na měsíc"),
        instructions:
          "Ask for the one goal of the month. Make a table with date, channel, reader's question, message, picture idea and next step for the reader. Mix: half useful, a quarter behind the scenes, a quarter offers. Leave two days empty for what happens. Write out the first week in full.",
      },
      {
        name: t("Checking claims", "Ověření tvrzení"),
        instructions:
          'Mark every claim in the text that could be false: numbers, comparisons, "best", "only", health, environment, prices. For each find the proof that the user has, or offer a wording that is true without it. List what the user must confirm before it is published. Invent no customer quotes.',
      },
      {
        name: t("Headlines", "Titulky"),
        instructions:
          "Write ten headlines for one text: each promises what the text keeps, in at most ten words. Vary: the result, the question, the number, the surprise, the plain fact. Strike the clever ones that need a second reading. Recommend two and say for whom each works.",
      },
    ],
  },
  {
    id: "support",
    name: t("Support", "Podpora"),
    summary: t("Answers, guides and hard cases", "Odpovědi, návody a těžké případy"),
    skills: [
      {
        name: t("Sorting requests", "Třídění dotazů"),
        instructions:
          "For each request note: topic, what the customer needs, urgency (nobody can work, one person is blocked, can wait), mood, and who should answer. Merge duplicates. Put first what concerns safety, money or data protection. Show the three most frequent topics and what would make them go away.",
      },
      {
        name: t("Help articles", "Články nápovědy"),
        instructions:
          "Title: the question as a customer would ask it. First line: the answer. Then numbered steps, one action each, with the exact words on the buttons. Say how one sees that it worked, and what to do if not. Try the steps yourself when you can. No praise of the product.",
      },
      {
        name: t("Difficult customers", "Obtížní zákazníci"),
        instructions:
          "Separate the matter from the tone. Name the problem in the customer's words, say what you can do and by when, and keep to it. No excuses, no blame, no copied phrases. Do not answer insults. When money beyond the rules, a lawyer or safety comes up, write a calm holding reply and hand it to a person with a short summary.",
      },
    ],
  },
];
