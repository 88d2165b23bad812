import { counted, t } from "../../texts";

/** An input field of the last step. */
export interface Field {
  name: string;
  label: string;
  secret?: boolean;
  placeholder?: string;
  /** Multi-line, for the whole response of a page. */
  long?: boolean;
}

/** A step for the user. Names of buttons in `text` are between `**`, exactly as the other website shows them. */
export interface SetupStep {
  title: string;
  text: string;
  /** Text that the user has to enter there. */
  copy?: { label: string; text: string };
  /** The page on which the step is done. */
  page?: { name: string; url: string };
  fields?: Field[];
}

export interface ConnectionMethod {
  id: string;
  name: string;
  /** The networks that it connects. Empty for folders of photos. */
  platforms: string[];
  /**
   * "key": the user enters a key. "account" and "channel": the user signs in, to an account or to the channel itself.
   */
  kind: "key" | "account" | "channel";
  /** Further information on the effort, shown beside the number of steps. */
  note?: string;
  steps: SetupStep[];
}

const callbackUrl = () => ({
  label: t("Redirect address", "Adresa pro přesměrování"),
  text: "http://127.0.0.1:53583/oauth/callback",
});

const keysOfApp = (id: string, secret: string, names = ["clientId", "clientSecret"]): Field[] => [
  { name: names[0]!, label: id },
  { name: names[1]!, label: secret, secret: true },
];

const drafts = () => t("E-mails wait as drafts", "E-maily čekají jako koncepty");

function google(id: string, name: string, api: string, note?: string): ConnectionMethod {
  const page = (path: string) => ({ name: "Google", url: `https://console.cloud.google.com/${path}` });
  return {
    id,
    name,
    platforms: id === "drive" ? [] : [id],
    kind: "account",
    note,
    steps: [
      {
        title: t("Create a project at {0}", "Založte projekt u {0}", "Google"),
        text: t("Give it any name and press **Create**.", "Pojmenujte ho, jak chcete, a stiskněte **Create**."),
        page: page("projectcreate"),
      },
      {
        title: t("Turn on {0}", "Zapněte {0}", name),
        text: t(
          "Check that your new project is selected at the top, then press **Enable**.",
          "Nahoře musí být vybraný váš nový projekt. Pak stiskněte **Enable**.",
        ),
        page: page(`apis/library/${api}`),
      },
      {
        title: t("Say who may sign in", "Určete, kdo se smí přihlásit"),
        text: t(
          "Press **Get started** and choose **External**. Then open **Audience** and press **Publish app**: while the app is in testing, every sign-in expires after a week.",
          "Stiskněte **Get started** a zvolte **External**. Pak otevřete **Audience** a stiskněte **Publish app**: při testování každé přihlášení po týdnu skončí.",
        ),
        page: page("auth/overview"),
      },
      {
        title: t("Make a key for Tavrel", "Vytvořte klíč pro Tavrel"),
        text: t(
          "Press **Create client**, choose **Desktop app** and press **Create**. Leave that page open: the next step needs what it shows.",
          "Stiskněte **Create client**, zvolte **Desktop app** a stiskněte **Create**. Stránku nechte otevřenou: další krok potřebuje, co ukazuje.",
        ),
        page: page("auth/clients"),
      },
      {
        title: t("Sign in", "Přihlásit"),
        text: t(
          "Google will say that it hasn't verified this app. It is your own: press **Advanced**, then the line below.",
          "Google řekne, že aplikaci neověřil. Je vaše vlastní: stiskněte **Advanced** a pak řádek pod tím.",
        ),
        fields: keysOfApp("Client ID", "Client secret"),
      },
    ],
  };
}

function microsoft(id: string, name: string, note?: string): ConnectionMethod {
  const page = {
    name: "Microsoft",
    url: "https://entra.microsoft.com/#view/Microsoft_AAD_RegisteredApps/ApplicationsListBlade",
  };
  return {
    id,
    name,
    platforms: id === "onedrive" ? [] : [id],
    kind: "account",
    note,
    steps: [
      {
        title: t("Create your own app at {0}", "Založte si vlastní aplikaci u {0}", "Microsoft"),
        text: t(
          "Press **New registration**, give it any name, and choose the line that ends with **and personal Microsoft accounts**. Press **Register**.",
          "Stiskněte **New registration**, pojmenujte ji, jak chcete, a zvolte řádek, který končí **and personal Microsoft accounts**. Stiskněte **Register**.",
        ),
        page,
      },
      {
        title: t("Say that it runs on a computer", "Řekněte, že běží na počítači"),
        text: t(
          "Open **Authentication**, press **Add a platform**, choose **Mobile and desktop applications**, tick the first address and press **Configure**.",
          "Otevřete **Authentication**, stiskněte **Add a platform**, zvolte **Mobile and desktop applications**, zaškrtněte první adresu a stiskněte **Configure**.",
        ),
        page,
      },
      {
        title: t("Add the way back to Tavrel", "Přidejte adresu pro návrat do Tavrelu"),
        text: t(
          "Open **Manifest**. Put this address between quotation marks into the list **redirectUris** of **publicClient**, and press **Save**.",
          "Otevřete **Manifest**. Tuto adresu vložte v uvozovkách do seznamu **redirectUris** v části **publicClient** a stiskněte **Save**.",
        ),
        copy: callbackUrl(),
        page,
      },
      {
        title: t("Sign in", "Přihlásit"),
        text: t(
          "You'll find the ID under **Overview**, as **Application (client) ID**.",
          "ID najdete v části **Overview** jako **Application (client) ID**.",
        ),
        fields: [{ name: "clientId", label: "Application (client) ID" }],
      },
    ],
  };
}

const metaPermissions =
  "pages_show_list, pages_manage_posts, pages_read_engagement, read_insights, instagram_basic, instagram_content_publish, instagram_manage_insights";
const pagesQuery = "me/accounts?fields=id,name,access_token,instagram_business_account{id,username}";

function meta(): ConnectionMethod {
  const page = (path: string) => ({ name: "Meta", url: `https://developers.facebook.com/${path}` });
  return {
    id: "meta",
    name: t("Instagram and Facebook", "Instagram a Facebook"),
    platforms: ["instagram", "facebook"],
    kind: "key",
    note: t("For both", "Pro oba"),
    steps: [
      {
        title: t("Link Instagram to your Facebook Page", "Propojte Instagram se svou stránkou na Facebooku"),
        text: t(
          "In the settings of your Page, open **Linked accounts** and choose Instagram. It has to be a professional account. If you don't use Instagram, just continue.",
          "V nastavení své stránky otevřete **Linked accounts** a zvolte Instagram. Musí to být profesionální účet. Bez Instagramu jděte dál.",
        ),
        page: { name: "Facebook", url: "https://www.facebook.com/pages/?category=your_pages" },
      },
      {
        title: t("Create your own app at {0}", "Založte si vlastní aplikaci u {0}", "Meta"),
        text: t(
          "Press **Create App** and choose two uses for it: **Manage everything on your Page**, and Instagram's **Manage messaging & content**.",
          "Stiskněte **Create App** a zvolte pro ni dvě použití: **Manage everything on your Page** a u Instagramu **Manage messaging & content**.",
        ),
        page: page("apps/"),
      },
      {
        title: t("Switch the app to “Live”", "Přepněte aplikaci na „Live“"),
        text: t(
          "Open your app and press **Publish**. Until then, nobody but you sees its posts.",
          "Otevřete svou aplikaci a stiskněte **Publish**. Do té doby její příspěvky neuvidí nikdo kromě vás.",
        ),
        page: page("apps/"),
      },
      {
        title: t("Make a key for Tavrel", "Vytvořte klíč pro Tavrel"),
        text: t(
          "Choose your app, then **Get User Access Token**. Add these seven rights and press **Generate Access Token**. Copy the key.",
          "Vyberte svou aplikaci a pak **Get User Access Token**. Přidejte těchto sedm oprávnění a stiskněte **Generate Access Token**. Klíč zkopírujte.",
        ),
        copy: { label: t("Rights", "Oprávnění"), text: metaPermissions },
        page: page("tools/explorer/"),
      },
      {
        title: t("Make the key last", "Prodlužte platnost klíče"),
        text: t(
          "Paste the key, press **Debug** and below that **Extend Access Token**. Copy the new key: the first one expires within hours.",
          "Vložte klíč, stiskněte **Debug** a dole **Extend Access Token**. Zkopírujte nový klíč: ten první za pár hodin skončí.",
        ),
        page: page("tools/debug/accesstoken/"),
      },
      {
        title: t("Paste the key here", "Vložte klíč sem"),
        text: t(
          "Put the new key into **Access Token** and this question into the line at the top. Press **Submit**, and copy the whole answer.",
          "Nový klíč vložte do **Access Token** a tuto otázku do řádku nahoře. Stiskněte **Submit** a zkopírujte celou odpověď.",
        ),
        copy: { label: t("Question", "Otázka"), text: pagesQuery },
        page: page("tools/explorer/"),
        fields: [
          { name: "answer", label: t("The whole answer of Meta's page", "Celá odpověď ze stránky Meta"), long: true },
        ],
      },
    ],
  };
}

/** Returns the ways to connect a channel, the easiest first. */
export const channelMethods = (): ConnectionMethod[] => [
  {
    id: "discord",
    name: "Discord",
    platforms: ["discord"],
    kind: "key",
    steps: [
      {
        title: t("Make an address for your channel", "Vytvořte adresu svého kanálu"),
        text: t(
          "Open the settings of the channel that your posts go to, then **Integrations**, **Webhooks** and **New Webhook**. Press **Copy Webhook URL**.",
          "Otevřete nastavení kanálu, kam mají příspěvky chodit, pak **Integrations**, **Webhooks** a **New Webhook**. Stiskněte **Copy Webhook URL**.",
        ),
        page: { name: "Discord", url: "https://discord.com/channels/@me" },
      },
      {
        title: t("Paste it here", "Vložte ji sem"),
        text: t(
          "Whoever has this address can write there. Tavrel stores it encrypted.",
          "Kdo tuto adresu má, může tam psát. Tavrel ji uchovává zašifrovanou.",
        ),
        fields: [
          { name: "webhook", label: "Webhook URL", secret: true, placeholder: "https://discord.com/api/webhooks/…" },
        ],
      },
    ],
  },
  {
    id: "reddit",
    name: "Reddit",
    platforms: ["reddit"],
    kind: "key",
    note: t("You press Send yourself", "Odesíláte sami"),
    steps: [
      {
        title: t("Choose the community", "Zvolte komunitu"),
        text: t(
          "When you approve a post, its form opens in your browser, filled in. You press **Post** there.",
          "Když příspěvek schválíte, otevře se v prohlížeči vyplněný formulář. Tam stisknete **Post**.",
        ),
        fields: [{ name: "subreddit", label: t("Its name", "Její název"), placeholder: "r/cooking" }],
      },
    ],
  },
  meta(),
  google("gmail", "Gmail", "gmail.googleapis.com", drafts()),
  {
    id: "linkedin",
    name: "LinkedIn",
    platforms: ["linkedin"],
    kind: "account",
    note: t("Sign in again every 60 days", "Nové přihlášení každých 60 dní"),
    steps: [
      {
        title: t("Create your own app at {0}", "Založte si vlastní aplikaci u {0}", "LinkedIn"),
        text: t(
          "Give it any name, choose your company's page and press **Create app**.",
          "Pojmenujte ji, jak chcete, vyberte stránku své firmy a stiskněte **Create app**.",
        ),
        page: { name: "LinkedIn", url: "https://www.linkedin.com/developers/apps/new" },
      },
      {
        title: t("Ask for two products", "Požádejte o dva produkty"),
        text: t(
          "Open **Products** and press **Request access** beside **Share on LinkedIn** and **Sign In with LinkedIn using OpenID Connect**.",
          "Otevřete **Products** a stiskněte **Request access** u **Share on LinkedIn** a **Sign In with LinkedIn using OpenID Connect**.",
        ),
        page: { name: "LinkedIn", url: "https://www.linkedin.com/developers/apps" },
      },
      {
        title: t("Add the way back to Tavrel", "Přidejte adresu pro návrat do Tavrelu"),
        text: t(
          "Open **Auth** and put this address under **Authorized redirect URLs for your app**.",
          "Otevřete **Auth** a vložte tuto adresu do **Authorized redirect URLs for your app**.",
        ),
        copy: callbackUrl(),
        page: { name: "LinkedIn", url: "https://www.linkedin.com/developers/apps" },
      },
      {
        title: t("Sign in", "Přihlásit"),
        text: t("You'll find both under **Auth**, too.", "Obojí je také v části **Auth**."),
        fields: keysOfApp("Client ID", "Primary Client Secret"),
      },
    ],
  },
  microsoft("outlook", "Outlook", drafts()),
  google("youtube", "YouTube", "youtube.googleapis.com"),
  {
    id: "tiktok",
    name: "TikTok",
    platforms: ["tiktok"],
    kind: "channel",
    note: t("TikTok looks at your request first", "TikTok nejdřív posoudí vaši žádost"),
    steps: [
      {
        title: t("Create your own app at {0}", "Založte si vlastní aplikaci u {0}", "TikTok"),
        text: t(
          "Press **Connect an app**. Add **Login Kit** for the desktop and **Content Posting API**.",
          "Stiskněte **Connect an app**. Přidejte **Login Kit** pro počítač a **Content Posting API**.",
        ),
        page: { name: "TikTok", url: "https://developers.tiktok.com/apps/" },
      },
      {
        title: t("Add the way back to Tavrel", "Přidejte adresu pro návrat do Tavrelu"),
        text: t(
          "Put this address under **Redirect URI** of Login Kit.",
          "Vložte tuto adresu do **Redirect URI** u Login Kit.",
        ),
        copy: callbackUrl(),
        page: { name: "TikTok", url: "https://developers.tiktok.com/apps/" },
      },
      {
        title: t("Wait for TikTok's approval", "Počkejte na souhlas TikToku"),
        text: t(
          "Press **Submit for review**. Someone looks at it, which takes a few days. Then come back and continue here.",
          "Stiskněte **Submit for review**. Posuzují to lidé a trvá to pár dní. Pak se vraťte, pokračuje se tady.",
        ),
        page: { name: "TikTok", url: "https://developers.tiktok.com/apps/" },
      },
      {
        title: t("Sign in", "Přihlásit"),
        text: t(
          "Both are at the top of your app's page. Your videos will wait in TikTok's inbox, where you finish them.",
          "Obojí je nahoře u vaší aplikace. Videa budou čekat ve schránce TikToku, kde je dokončíte.",
        ),
        fields: keysOfApp("Client key", "Client secret", ["clientKey", "clientSecret"]),
      },
    ],
  },
  {
    id: "x",
    name: "X",
    platforms: ["x"],
    kind: "channel",
    note: t("X charges for each post", "X chce za každý příspěvek peníze"),
    steps: [
      {
        title: t("Create your own app at {0}", "Založte si vlastní aplikaci u {0}", "X"),
        text: t("Press **New App** and give it any name.", "Stiskněte **New App** a pojmenujte ji, jak chcete."),
        page: { name: "X", url: "https://console.x.com/" },
      },
      {
        title: t("Say what it may do", "Určete, co smí"),
        text: t(
          "Open **User authentication settings**. Choose **Read and write** and **Web App, Automated App or Bot**, and put this address under **Callback URI**.",
          "Otevřete **User authentication settings**. Zvolte **Read and write** a **Web App, Automated App or Bot** a tuto adresu vložte do **Callback URI**.",
        ),
        copy: callbackUrl(),
        page: { name: "X", url: "https://console.x.com/" },
      },
      {
        title: t("Buy credits", "Kupte si kredity"),
        text: t(
          "A post costs about 1.5 cents, one with a link 20 cents. Without credits X refuses them.",
          "Příspěvek stojí asi 1,5 centu, s odkazem 20 centů. Bez kreditů je X odmítne.",
        ),
        page: { name: "X", url: "https://console.x.com/" },
      },
      {
        title: t("Sign in", "Přihlásit"),
        text: t(
          "You'll find both under **Keys and tokens**, as **OAuth 2.0**.",
          "Obojí je v části **Keys and tokens** jako **OAuth 2.0**.",
        ),
        fields: keysOfApp("Client ID", "Client Secret", ["apiKey", "apiSecret"]),
      },
    ],
  },
];

/** Returns the ways to connect a folder of photos. */
export const folderMethods = (): ConnectionMethod[] => [
  google("drive", "Google Drive", "drive.googleapis.com"),
  microsoft("onedrive", "OneDrive"),
  {
    id: "dropbox",
    name: "Dropbox",
    platforms: [],
    kind: "account",
    steps: [
      {
        title: t("Create your own app at {0}", "Založte si vlastní aplikaci u {0}", "Dropbox"),
        text: t(
          "Choose **Scoped access** and **Full Dropbox**, give it any name and press **Create app**.",
          "Zvolte **Scoped access** a **Full Dropbox**, pojmenujte ji, jak chcete, a stiskněte **Create app**.",
        ),
        page: { name: "Dropbox", url: "https://www.dropbox.com/developers/apps/create" },
      },
      {
        title: t("Let it read", "Dovolte jí číst"),
        text: t(
          "Open **Permissions**, tick **account_info.read**, **files.metadata.read** and **files.content.read**, and press **Submit**.",
          "Otevřete **Permissions**, zaškrtněte **account_info.read**, **files.metadata.read** a **files.content.read** a stiskněte **Submit**.",
        ),
        page: { name: "Dropbox", url: "https://www.dropbox.com/developers/apps" },
      },
      {
        title: t("Add the way back to Tavrel", "Přidejte adresu pro návrat do Tavrelu"),
        text: t(
          "Open **Settings** and put this address under **Redirect URIs**. Press **Add**.",
          "Otevřete **Settings** a vložte tuto adresu do **Redirect URIs**. Stiskněte **Add**.",
        ),
        copy: callbackUrl(),
        page: { name: "Dropbox", url: "https://www.dropbox.com/developers/apps" },
      },
      {
        title: t("Sign in", "Přihlásit"),
        text: t("You'll find both under **Settings**, too.", "Obojí je také v části **Settings**."),
        fields: keysOfApp("App key", "App secret"),
      },
    ],
  },
];

export const describeEffort = ({ steps, note }: ConnectionMethod) =>
  [counted(steps.length, ["{0} step", "{0} steps"], ["{0} krok", "{0} kroky", "{0} kroků"]), note]
    .filter(Boolean)
    .join(". ");
