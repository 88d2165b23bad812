import networks from "../../../src/promotion/publishing/networks.json";

export const networkNames: Record<string, string> = Object.fromEntries(
  Object.entries(networks).map(([id, { name }]) => [id, name]),
);
