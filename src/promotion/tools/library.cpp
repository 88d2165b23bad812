#include <algorithm>
#include <chrono>
#include <thread>

#include "base/failure.h"
#include "base/text.h"
#include "pictures/convert.h"
#include "promotion/media_jobs.h"
#include "promotion/tools/tools.h"

namespace media_tools {

namespace {

using store::Record;
using store::Table;

constexpr std::size_t default_page_size = 30;
constexpr std::size_t max_page_size = 50;
constexpr std::size_t max_offset = 500;
constexpr std::size_t max_name_length = 80;

std::size_t read_count(const Call& call, const char* name, std::size_t fallback) {
    const Json& count = base::member(call.arguments, name);
    return count.is_number_unsigned() ? count.get<std::size_t>() : fallback;
}

std::string sanitize_name(std::string_view name) {
    std::string plain;
    std::size_t length = 0;
    while (!name.empty() && length < max_name_length) {
        const char32_t c = base::next_character(name);
        if (base::is_control(c) || std::u32string_view{U"/\\:*?\"<>|"}.find(c) != std::u32string_view::npos)
            continue;
        base::append_character(plain, c);
        ++length;
    }
    return std::string{base::trim(plain)};
}

bool belongs_to_run(const Call& call, const Json& job) {
    const Json& id = base::member(job, "runId");
    if (id == call.run["id"]) return true;
    // A job from an earlier request of the same chat is often ready only when the next one comes.
    const Record earlier =
        id.is_string() ? store::load_record(call.db, Table::tasks, id.get<std::string>()) : nullptr;
    const auto is_same = [&](const char* member) {
        return base::member(*earlier, member) == base::member(call.run, member);
    };
    return earlier && is_same("conversationId") && is_same("agentId") && is_same("projectId") &&
           promotion::run_may_use_job(call.db, call.run, job);
}

}  // namespace

Json list_media(const Call& call) {
    const std::size_t limit =
        std::clamp<std::size_t>(read_count(call, "limit", default_page_size), 1, max_page_size);
    const std::size_t offset = std::min(read_count(call, "offset", 0), max_offset);
    std::vector<Record> granted;
    for (const std::string& project : promotion::run_projects(call.run)) {
        std::ranges::copy_if(
            promotion::project_copies(call.db, project), std::back_inserter(granted),
            [&](const Record& copy) { return promotion::asset_granted_to_run(call.db, call.run, copy); });
    }
    Json page = Json::array();
    for (std::size_t i = offset; i < std::min(offset + limit, granted.size()); ++i)
        page.push_back(*granted[i]);
    return {{"assets", std::move(page)}, {"offset", offset}};
}

Json view_media(const Call& call) {
    const Record media = call.media(call.text("id"), "Choose an asset from this run's project library");
    const std::filesystem::path file = call.file_of(*media);
    if (!base::text_equals(*media, "type", "image")) {
        return {{"asset", *media},
                {"notice", "This is a source video, not a description of its visual contents."}};
    }
    const auto jpeg = pictures::convert_to_jpeg(file);
    if (!jpeg) throw Failure{"Cannot preview this picture"};
    return picture_result(*jpeg);
}

Json rename_media(const Call& call) {
    promotion::MediaWrite write{call.db};
    Json media = *call.media(call.text("id"), "Asset was not granted to this run");
    const std::string name = sanitize_name(call.text("name"));
    if (name.empty()) throw Failure{"Give a short name without special characters"};
    media["name"] = name;
    store::save_record(call.db, Table::attachments, media);
    write.release();
    return {{"id", media["id"]}, {"name", name}};
}

// Waits a while for the job to end, because each call costs the agent a whole step.
Json media_job(const Call& call) {
    constexpr std::chrono::seconds max_wait{10};
    constexpr std::chrono::milliseconds poll_interval{250};
    const std::string_view id = call.text("id");
    Json job = promotion::load_media_job(call.db, id);
    if (!belongs_to_run(call, job))
        throw Failure{"Media job belongs to another chat or was not granted to this run"};
    const auto end = std::chrono::steady_clock::now() + max_wait;
    while (promotion::is_working(job) && std::chrono::steady_clock::now() < end) {
        std::this_thread::sleep_for(poll_interval);
        job = promotion::load_media_job(call.db, id);
    }
    return job;
}

}  // namespace media_tools
