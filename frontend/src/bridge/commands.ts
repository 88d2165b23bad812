/** All commands of the back end with their arguments. A question mark marks an optional argument. */
export const commands = {
  draft: { kind: "text", input: "text", accountId: "text?", language: "text?" },
  mcp_test: { server: "json" },
  app_lock: { action: "text", payload: "json" },
  open_link: { url: "text" },
  db_health: { action: "text", salvage: "yes_no?", filename: "text?" },
  dev_tools: { action: "text", folder: "text" },
  merge_run: { id: "text", apply: "yes_no" },
  load_state: {},
  save_entry: { key: "text", value: "text" },
  file_cards: { paths: "texts", folders: "yes_no?" },
  open_local: { path: "text", folder: "yes_no?" },
  local_work: {},
  create_run: {
    conversationId: "text",
    accountId: "text",
    agentId: "text",
    model: "text",
    prompt: "text",
    includeContext: "yes_no",
    branch: "text?",
    dependsOn: "texts?",
    routeRole: "text?",
    includeHistory: "yes_no?",
    attachments: "texts?",
    effort: "text?",
    quick: "yes_no?",
    plugins: "texts?",
    forTask: "yes_no?",
    continued: "yes_no?",
    language: "text?",
    continueFrom: "text?",
    again: "text?",
  },
  decide_run: { id: "text", approve: "yes_no" },
  cancel_run: { id: "text" },
  revert_run: { id: "text", undo: "yes_no?" },
  choose_file: { purpose: "text", from: "text?" },
  choose_files: { purpose: "text" },
  svg_preview: { path: "text" },
  reveal_file: { path: "text" },
  app_version: {},
  has_graphics_card: {},
  news_action: { action: "text", payload: "json" },
  plan_action: { action: "text", payload: "json" },
  todo_action: { action: "text", payload: "json" },
  team_action: { action: "text", payload: "json" },
  files_action: { action: "text", payload: "json" },
  stats_action: { days: "whole_number" },
  update_check: {},
  begin_import: { path: "text", provider: "text", accountId: "text", sessionEntries: "texts?" },
  save_api_key: { id: "text", key: "text" },
  usage_report: { since: "whole_number" },
  login_action: { action: "text", id: "text", code: "text?" },
  ideas_action: { action: "text", payload: "json" },
  browser_pane: { action: "text", payload: "json" },
  image_preview: { path: "text", small: "yes_no?" },
  vision_action: { action: "text", payload: "json" },
  open_web_link: { url: "text" },
  send_feedback: { input: "json" },
  finish_import: { id: "text", projectId: "text?" },
  cancel_import: { id: "text" },
  check_account: { id: "text" },
  storage_space: { action: "text" },
  login_account: { id: "text" },
  tool_requests: { id: "text" },
  speech_action: { action: "text", payload: "json" },
  mobile_action: { action: "text", payload: "json" },
  local_catalog: {},
  journal_action: { action: "text", payload: "json" },
  context_action: { conversation: "text", action: "text" },
  support_report: { action: "text", token: "text?" },
  update_install: {},
  import_account: { provider: "text" },
  silent_shell: {},
  workspace_call: { action: "text", payload: "json" },
  publish_action: { action: "text", payload: "json" },
  install_plugin: { name: "text" },
  browser_action: { action: "text", payload: "json" },
  contacts_action: { action: "text", payload: "json" },
  generated_image: { id: "text", index: "whole_number" },
  dashboard_feeds: { country: "text?", timezone: "text?" },
  schedule_action: { action: "text", payload: "json" },
  workflow_action: { action: "text", payload: "json" },
  portable_backup: { action: "text", payload: "json" },
  image_to_convert: { path: "text" },
  calendar_preview: { url: "text" },
  pending_feedback: {},
  adopt_local_work: { folder: "text", name: "text" },
  personal_plugins: {},
  recording_action: { action: "text", payload: "json" },
  save_pasted_image: { mediaType: "text", data: "text", madeOf: "text?" },
  save_pasted_text: { text: "text", name: "text" },
  reveal_attachment: { path: "text" },
  import_chat_files: { path: "text" },
  connection_action: { action: "text", payload: "json" },
  browser_downloads: { action: "text", payload: "json" },
  note_window_memory: {
    heapMb: "whole_number",
    limitMb: "whole_number",
    runs: "whole_number",
    runTextKb: "whole_number",
    elements: "whole_number",
  },
  environment_action: { action: "text", payload: "json" },
  local_tools_action: { action: "text", payload: "json" },
  inspect_attachments: { paths: "texts" },
  choose_import_files: {},
  notification_target: {},
  export_conversation: { id: "text" },
  inspect_environment: { accountId: "text", directory: "text", confirmed: "yes_no" },
  answer_tool_request: { id: "text", request: "text", allow: "yes_no", always: "yes_no?" },
  work_program_status: {},
  project_card_action: { action: "text", payload: "json" },
  inspect_import_files: { paths: "texts" },
  promotion_media_action: { action: "text", payload: "json" },
  startup_database_status: {},
  startup_obstacle: {},
  workspace_folder_action: { action: "text", payload: "json" },
  schedule_proposal_action: { action: "text", payload: "json" },
  refresh_account_metadata: { id: "text", force: "yes_no?" },
  promotion_account_action: { action: "text", payload: "json" },
} as const;

interface Kinds {
  text: string;
  yes_no: boolean;
  texts: readonly string[];
  whole_number: number;
  json: unknown;
}

type Table = typeof commands;
type RequiredArguments<Row> = {
  [Key in keyof Row as Row[Key] extends keyof Kinds ? Key : never]: Row[Key] extends keyof Kinds
    ? Kinds[Row[Key]]
    : never;
};
type OptionalArguments<Row> = {
  [
    Key in keyof Row as Row[Key] extends `${keyof Kinds}?` ? Key : never
  ]?: Row[Key] extends `${infer Kind extends keyof Kinds}?` ? Kinds[Kind] | null : never;
};

/**
 * Result types of the commands. A view adds its own through declaration merging, beside the code that makes the call.
 */
export interface Results {
  app_version: string;
  load_state: Record<string, string>;
  save_entry: null;
  open_web_link: null;
  open_link: null;
  startup_database_status: StartupStatus;
  startup_obstacle: StartupObstacle | null;
  choose_file: string | null;
  choose_files: string[];
}

/** Why the workspace lock could not be taken, and the workspace's folder. */
export interface StartupObstacle {
  kind: "open" | "read-only" | "not-yours" | "other";
  folder: string;
}

export interface StartupStatus {
  error: string | null;
  recoverable: boolean;
  locked: boolean;
  redirected: string | null;
}

export type Result<Name extends CommandName> = Name extends keyof Results ? Results[Name] : unknown;

export type CommandName = keyof Table;
export type Arguments<Name extends CommandName> = RequiredArguments<Table[Name]> & OptionalArguments<Table[Name]>;
