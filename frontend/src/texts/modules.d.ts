declare module "texts:*" {
  const table: import(".").Table;
  export default table;
}

declare module "guide:*" {
  const guide: import("../views/help/guide").Guide;
  export default guide;
}
