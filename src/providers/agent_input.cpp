#include "providers/agent_input.h"

#include <algorithm>

#include "attachments/file_types.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "providers/agent_process.h"
#include "providers/attached_files.h"
#include "store/task_members.h"

namespace providers {

namespace {

constexpr std::size_t max_picture_bytes = 50 << 20;

std::vector<std::string> pictures_of(const AgentRun& agent) {
    std::vector<std::string> paths;
    if (!agent.purpose.has_tools) return paths;
    for (const Json& attachment : base::array(agent.task(), "attachments")) {
        const auto path = base::optional_text(attachment, "path");
        const std::string_view kind = base::text(attachment, "kind");
        if (path && kind != "file" && kind != "folder") paths.push_back(*path);
    }
    return paths;
}

// Writes the constant part of the prompt to a file, so that the service can cache it. Returns an empty path
// if that fails.
std::filesystem::path write_system_prompt(const AgentRun& agent, const std::string& text) {
    const std::filesystem::path file = agent.setup_folder / "setup.txt";
    try {
        base::write_file(file, text);
        return file;
    } catch (const Failure&) {
        return {};  // the message then includes that part
    }
}

void add_context(AgentInput& input, Json& messages, AgentRun& agent, const std::string& additions) {
    const auto system = std::ranges::find_if(
        messages, [](const Json& message) { return base::text_equals(message, "role", "system"); });
    if (system == messages.end()) return;
    const std::string prompt{base::text(*system, "content")};
    const auto [fixed, changing] = split_prompt(prompt, base::text(agent.task(), "projectContext"));
    const std::string_view option = agent.program.prompt_file_option;
    if (!option.empty() && supports_option(agent.file, option)) {
        input.system_prompt = write_system_prompt(agent, fixed + additions);
    }
    const std::string content = input.system_prompt.empty() ? prompt + additions : changing;
    // Always included as a whole, unlike the context, of which a resumed session gets only new lines.
    const std::string attached = describe_attached_files(agent);

    Session& session = agent.session;
    if (session.resumes()) {
        // A resumed session keeps its original system prompt, so changed additions are sent as context.
        const bool is_changed = !base::text_equals(session.resumed, "linksHash", session.links_hash);
        ContextUpdate update = build_context_update(is_changed ? additions + changing : changing,
                                                    messages.back(), session.sent_lines);
        session.sent_lines = add_sent_lines(session.sent_lines, update.lines);
        messages = std::move(update.messages);
        if (!attached.empty())
            messages.insert(messages.end() - 1, Json{{"role", "system"}, {"content", attached}});
        return;
    }
    if (session.is_persistent) session.sent_lines = add_sent_lines(nullptr, fingerprint_lines(content));
    if (base::trim(content + attached).empty()) {
        messages.erase(system);
    } else {
        (*system)["content"] = content + attached;
    }
}

// Returns all messages as one text that ends with the user's request.
std::string as_one_text(const Json& messages) {
    if (messages.empty() || !base::text_equals(messages.back(), "role", "user"))
        return base::serialize_json(messages);
    std::vector<std::string> context, earlier;
    for (const Json& message : messages) {
        const Json& content = base::member(message, "content");
        std::string text = content.is_string() ? content.get<std::string>() : base::serialize_json(content);
        if (&message == &messages.back()) {
            earlier.push_back("The user's request now:\n" + text);
        } else if (base::text_equals(message, "role", "system")) {
            context.push_back(std::move(text));
        } else {
            earlier.push_back(std::string{base::text(message, "role", "user")} + ": " + text);
        }
    }
    if (earlier.size() > 1) earlier.front().insert(0, "Earlier in this chat (for reference):\n");
    std::ranges::move(earlier, std::back_inserter(context));
    return std::string{base::trim_start(base::join(context, "\n\n"))};
}

}  // namespace

void add_retry_context(Json& messages, const Json& task) {
    std::string added;
    for (const std::string& text : base::texts(task, store::task::follow_ups))
        added.append("\n\nThe user added while the work was running:\n").append(text);
    if (const auto handoff = base::optional_text(task, "handoff")) added.append("\n\n").append(*handoff);
    if (added.empty()) return;
    if (!messages.empty() && base::text_equals(messages.back(), "role", "user") &&
        base::member(messages.back(), "content").is_string()) {
        messages.back()["content"].get_ref<std::string&>() += added;
    } else {
        messages.push_back({{"role", "user"}, {"content", base::trim_start(added)}});
    }
}

EncodedPicture encode_picture(const std::string& path) {
    const std::string_view type = attachments::picture_type(path);
    if (type.empty()) throw Failure{"Unsupported image"};
    return {type, base::base64(base::or_fail("Cannot read an attached image",
                                             [&] { return base::read_file(path, max_picture_bytes); }))};
}

Json literal_text_parts(std::string_view text) {
    const std::size_t last = text.rfind('@');
    const std::size_t end = text.find_first_not_of("/ \t\r\n", last == text.npos ? 0 : last + 1);
    const std::string_view rest = end == text.npos ? "\n" : text.substr(end);
    Json parts = Json::array();
    if (end != 0) parts.push_back({{"type", "text"}, {"text", text.substr(0, end)}});
    parts.push_back({{"type", "text"}, {"text", rest}});
    return parts;
}

std::string message_line(std::string_view text, const std::vector<std::string>& pictures) {
    Json content = literal_text_parts(text);
    for (const std::string& path : pictures) {
        auto [type, data] = encode_picture(path);
        content.push_back(
            {{"type", "image"},
             {"source", {{"type", "base64"}, {"media_type", type}, {"data", std::move(data)}}}});
    }
    return base::serialize_json(
               {{"type", "user"}, {"message", {{"role", "user"}, {"content", std::move(content)}}}}) +
           "\n";
}

AgentInput prepare_input(AgentRun& agent, const std::string& additions) {
    const Json& task = agent.task();
    AgentInput input;
    input.pictures = pictures_of(agent);
    input.is_stream = agent.program.accepts_messages && (agent.mailbox || !input.pictures.empty());

    Json messages = base::array(task, store::task::messages);
    add_retry_context(messages, task);
    agent.session.links_hash = base::sha256_hex(additions);
    add_context(input, messages, agent, additions);
    input.text = agent.program.needs_single_text ? as_one_text(messages) : base::serialize_json(messages);
    if (input.is_stream) input.text = message_line(input.text, input.pictures);
    return input;
}

}  // namespace providers
