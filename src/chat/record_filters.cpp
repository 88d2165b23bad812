#include "chat/record_filters.h"

#include <algorithm>

#include "store/records.h"

namespace chat {

std::vector<store::Record> approved_skills(store::Connection& db, std::string_view agent) {
    if (agent.empty()) return {};
    return store::find_records(db, store::Table::settings,
                               {.id_prefix = "skill-proposal:", .statuses = {"approved"}, .agent = agent});
}

std::vector<std::string> tools_switched_off(const std::vector<std::string>& names, const Json& record) {
    const Json& tools = base::member(record, "tools");
    std::vector<std::string> off;
    std::ranges::copy_if(names, std::back_inserter(off),
                         [&](const std::string& name) { return !base::flag(tools, name, true); });
    return off;
}

std::vector<FileReference> files_of_exported_message(const Json& entry) {
    const Json& message = base::member(entry, "message");
    std::vector<FileReference> files;
    const auto add = [&](std::string_view id, std::string_view name) {
        const bool is_new =
            std::ranges::none_of(files, [&](const FileReference& file) { return file.id == id; });
        if (!id.empty() && is_new) files.push_back({std::string{id}, std::string{name}});
    };
    for (const Json& attachment : base::array(base::member(message, "metadata"), "attachments"))
        add(base::text(attachment, "id"), base::text(attachment, "name"));
    for (const Json& part : base::array(base::member(message, "content"), "parts")) {
        const std::string_view pointer = base::text(part, "asset_pointer");  // "scheme://id"
        const std::size_t scheme = pointer.rfind("://");
        add(scheme == std::string_view::npos ? pointer : pointer.substr(scheme + 3), "");
    }
    return files;
}

}  // namespace chat
