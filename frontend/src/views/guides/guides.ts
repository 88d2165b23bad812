import kit from "../../../../src/promotion/kit/manifest.json";
import { linkTo } from "../../frame/route";
import { t } from "../../texts";
import { createMatcher } from "../../texts/textSearch";
import { toUserText } from "./userText";

const folder = "../../../../src/promotion/kit/guides";
const files = import.meta.glob<string>("../../../../src/promotion/kit/guides/*.md", {
  query: "?raw",
  import: "default",
  eager: true,
});

export interface Guide {
  id: string;
  title: string;
  /** The text as agents read it. */
  text: string;
}

/** Returns all guides, with titles in the user's language. */
export const allGuides = (): Guide[] =>
  kit.topics.map(({ id, en, cs }) => ({ id, title: t(en, cs), text: files[`${folder}/${id}.md`] ?? "" }));

export const guideUrl = (id: string) => linkTo("promotion", "guides", id);

export const textOf = ({ text }: Guide) =>
  toUserText(text, (name) => {
    const other = kit.topics.find(({ id }) => id === name);
    return other && `[${other.en}](${guideUrl(name)})`;
  });

interface Group {
  name: string;
  topics: string[];
}

/** Topics, grouped by what a shop owner would look for in the same place. */
const groups = (): Group[] => [
  {
    name: t("Plan", "Plán"),
    topics: [
      "posting-schedule",
      "strategy",
      "content-strategy",
      "marketing-plan",
      "positioning",
      "customer-research",
      "competitors",
      "release",
      "product-launch",
      "ideas",
      "inspiration",
      "psychology",
    ],
  },
  {
    name: t("Write", "Psaní"),
    topics: [
      "copy",
      "hooks-library",
      "post-check",
      "social-media--post-templates",
      "copywriting",
      "copywriting--frameworks",
      "copywriting--natural-transitions",
      "copy-editing",
      "languages",
    ],
  },
  {
    name: t("Photos and videos", "Fotky a videa"),
    topics: [
      "product-photos",
      "photo-layouts",
      "image-creative",
      "image-creative--ai-image-prompting",
      "brand-kit",
      "post-preview",
      "accessibility-alt-text",
      "library-care",
      "video",
      "making-of-video",
      "repurpose-video",
      "video-production",
      "video-production--edit-anatomy",
      "video-production--product-demo",
      "video-production--ai-video-prompting",
    ],
  },
  {
    name: t("Networks", "Sítě"),
    topics: [
      "connect-accounts",
      "social-media",
      "social-media--platforms",
      "social-media--platform-limits",
      "instagram-stories",
      "social-media--short-form-video",
      "social-media--carousels",
      "social-media--x-algorithm",
      "community",
      "influencers",
    ],
  },
  {
    name: t("Letters and press", "Dopisy a tisk"),
    topics: ["newsletter", "email", "lead-magnets", "references", "referrals", "pr"],
  },
  {
    name: t("Being found", "Aby vás našli"),
    topics: ["google-business-profile", "seo", "geo", "free-tools"],
  },
  {
    name: t("Ads and offers", "Reklamy a nabídky"),
    topics: [
      "offers",
      "paid-ads",
      "ad-creative",
      "ad-creative--hooks",
      "ad-creative--static-templates",
      "ad-creative--short-video-specs",
      "ad-creative--platform-specs",
    ],
  },
  {
    name: t("Results", "Výsledky"),
    topics: ["measure-results", "analytics", "analytics-measurement", "growth-loops"],
  },
];

/**
 * Returns the guides that contain all words, by group. Matches in titles rank above those in texts, and the best group
 * comes first.
 */
export function findGuides(guides: readonly Guide[], search: string) {
  const matches = createMatcher(search);
  const rankOf = ({ id, title, text }: Guide) =>
    matches(title) ? 0 : matches(`${title} ${id} ${text}`) ? 1 : Infinity;
  return groups()
    .map(({ name, topics }) => {
      const ranked = topics
        .flatMap((topic) => guides.find(({ id }) => id === topic) ?? [])
        .map((guide) => ({ guide, rank: rankOf(guide) }))
        .filter(({ rank }) => rank < Infinity)
        .sort((left, right) => left.rank - right.rank);
      return { name, rank: ranked[0]?.rank ?? Infinity, guides: ranked.map(({ guide }) => guide) };
    })
    .filter(({ guides }) => guides.length > 0)
    .sort((left, right) => left.rank - right.rank);
}
