#include "providers/tool_names.h"

#include <map>

namespace providers {

namespace {

const std::map<std::string_view, std::vector<const char*>> tools_of_servers{
    {"tavrel_history", {"search_history", "read_conversation"}},
    {"tavrel_mail", {"save_draft", "list_mail", "read_mail", "search_mail"}},
    {"tavrel_marketing", {"read_playbook"}},
    {"tavrel_files", {"list_attachments", "read_attachment"}},
    {"tavrel_media",
     {"list_media",       "view_media",          "prepare_media",   "make_cover",      "make_backdrop",
      "set_brand",        "get_brand",           "check_post",      "get_insights",    "audit_library",
      "rename_media",     "clean_product_photo", "preview_post",    "repurpose_video", "set_rhythm",
      "get_rhythm",       "save_reference",      "list_references", "make_newsletter", "media_job",
      "list_cloud_media", "import_cloud_media"}},
    {"tavrel_work_programs", {"execute"}},
    {"tavrel_folder", {"list_files", "read_file", "search_files"}},
    {"tavrel_agents",
     {"list_agents", "ask_agent", "send_file", "notify_user", "remember", "propose_card_update",
      "propose_skill", "calendar_events", "read_plans", "show_steps", "save_plan", "read_todos",
      "update_todo", "propose_schedule"}},
    {"tavrel_skills", {"read_skill"}},
    {"tavrel_vision",
     {"list_boards", "read_board", "view_images", "search_photos", "create_board", "add_card", "set_style"}},
    {"tavrel_browser",
     {"navigate_page", "list_pages", "select_page", "wait_for", "take_snapshot", "take_screenshot",
      "list_network_requests", "get_network_request", "list_console_messages", "get_console_message"}},
    {"tavrel_projects", {"list_projects", "list_files", "read_file", "search_files", "copy_project"}},
};

}  // namespace

std::vector<std::string> list_tool_names(const std::vector<std::string>& servers, bool read_only) {
    std::vector<std::string> names;
    for (const auto& server : servers) {
        // Without a tool's name it allows all of a server that the user added.
        if (server.starts_with("user_")) names.push_back("mcp__" + server);
        const auto found = tools_of_servers.find(server);
        if (found == tools_of_servers.end()) continue;
        for (const char* tool : found->second)
            names.push_back("mcp__" + server + "__" + tool);
    }
    if (read_only) std::erase_if(names, [](const auto& name) { return name.ends_with("copy_project"); });
    return names;
}

}  // namespace providers
