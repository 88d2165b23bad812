export const networkNames: Record<string, string> = {
  discord: "Discord",
  reddit: "Reddit",
  instagram: "Instagram",
  facebook: "Facebook",
  gmail: "Gmail",
  linkedin: "LinkedIn",
  outlook: "Outlook",
  youtube: "YouTube",
  tiktok: "TikTok",
  x: "X",
  email: "E-mail",
};
