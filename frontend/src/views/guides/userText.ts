/** Words for the agents' tools, by name. Users read them in the guides instead of the names. */
export const toolNames: Record<string, string> = {
  list_cloud_media: "cloud folder",
  import_cloud_media: "copy from the cloud",
  list_media: "photo library",
  view_media: "a look at the picture",
  prepare_media: "photo and video workshop",
  make_cover: "cover picture",
  make_backdrop: "plain backdrop",
  set_brand: "saved brand",
  get_brand: "saved brand",
  check_post: "post check",
  get_insights: "figures",
  audit_library: "library check",
  rename_media: "clear names",
  clean_product_photo: "clean background",
  preview_post: "preview",
  repurpose_video: "three formats",
  set_rhythm: "weekly plan",
  get_rhythm: "weekly plan",
  save_reference: "saved references",
  list_references: "saved references",
  make_newsletter: "newsletter page",
  media_job: "finished files",
};

const splitCamelCase = (value: string) => value.replace(/\B[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);

/**
 * Converts a guide for users: without its heading, which the page shows already, with links to other guides, and with
 * words instead of the names that agents need.
 */
export function toUserText(text: string, findLink: (name: string) => string | undefined): string {
  const [, ...lines] = text.split("\n");
  const change = (line: string) =>
    line.replace(/`([^`]+)`/g, (_, name: string, at: number) => {
      const link = findLink(name);
      if (link) return link;
      const isStrong = line.slice(0, at).split("**").length % 2 === 0;
      const words = toolNames[name] ?? splitCamelCase(name);
      return isStrong ? words : `**${words}**`;
    });
  return lines.map(change).join("\n").trim();
}
