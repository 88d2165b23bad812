#include "import/chat_record.h"

#include <algorithm>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

#include "accounts/profile.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "store/chats/titles.h"
#include "store/private_answers.h"

namespace imports {

namespace {

using store::ImportedConversation;
using store::ImportedMessage;

const Json* find(const Json& object, const char* key) {
    if (!object.is_object()) return nullptr;
    const auto found = object.find(key);
    return found == object.end() ? nullptr : &*found;
}

// Returns the first of these members that exists, whatever its value.
const Json* first_of(const Json& object, std::initializer_list<const char*> keys) {
    for (const char* const key : keys)
        if (const Json* const value = find(object, key)) return value;
    return nullptr;
}

Json copy_or_null(const Json* value) {
    return value ? *value : Json();
}

std::string text_or(const Json* value, const char* fallback) {
    return value && value->is_string() ? value->get<std::string>() : fallback;
}

Json without_text(const Json& message) {
    if (!message.is_object()) return message;
    Json rest = Json::object();
    for (const auto& [key, value] : message.items())
        if (key != "text" && key != "content") rest[key] = value;
    return rest;
}

std::string provider_of(std::string_view provider, const Json& record) {
    if (provider != tavrel_source) return std::string{provider};
    const Json& version = base::member(record, "tavrelExportVersion");
    if (!version.is_number_integer() || version != 1) throw Failure{"Unsupported Tavrel export version"};
    const std::string_view source = base::text(base::member(record, "source"), "provider");
    if (!accounts::is_provider(account_provider(source))) throw Failure{"Unknown Tavrel source provider"};
    return std::string{source};
}

std::string source_id_of(const Json& record) {
    std::string id = text_or(first_of(record, {"id", "uuid", "conversation_id"}), "");
    if (id.empty()) throw Failure{"Record has no conversation identifier"};
    return id;
}

// The tree of a ChatGPT conversation

class MessageTree {
  public:
    MessageTree(const Json& mapping, ImportedConversation& chat) : mapping_(mapping), chat_(chat) {}

    void read() {
        find_depths();
        std::vector<Node> nodes;
        for (const auto& [id, node] : mapping_.items()) {
            const Json& message = base::member(node, "message");
            if (!message.is_null())
                nodes.push_back({depths_.at(id), base::number(message, "create_time"), id, &node});
        }
        // The nodes are already sorted by id, and equal ones keep that order.
        std::ranges::stable_sort(nodes, [](const Node& left, const Node& right) {
            return std::tie(left.depth, left.time) < std::tie(right.depth, right.time);
        });
        for (const Node& node : nodes)
            add(node.id, *node.value);
    }

  private:
    struct Node {
        std::size_t depth;
        double time;
        std::string_view id;
        const Json* value;
    };

    std::optional<std::string_view> parent_of(std::string_view id) const {
        const auto node = mapping_.find(id);
        if (node == mapping_.end() || !base::member(*node, "parent").is_string()) return std::nullopt;
        return base::text(*node, "parent");
    }

    // Each walk toward the root ends at the first node with a known depth.
    void find_depths() {
        std::vector<std::string_view> path;
        std::unordered_set<std::string_view> visited;
        for (const auto& [start, node] : mapping_.items()) {
            path.clear();
            visited.clear();
            std::size_t depth = 0;
            for (std::optional<std::string_view> id = start; id; id = parent_of(*id)) {
                if (const auto known = depths_.find(*id); known != depths_.end()) {
                    depth = known->second;
                    break;
                }
                if (!visited.insert(*id).second) {
                    chat_.warnings.emplace_back(
                        "Cyclic conversation links retained; branch reader stops at repeats");
                    break;
                }
                path.push_back(*id);
            }
            for (; !path.empty(); path.pop_back())
                depths_[path.back()] = ++depth;
        }
    }

    void add(std::string_view id, const Json& node) {
        const Json& message = base::member(node, "message");
        std::optional<std::string> parent = base::optional_text(node, "parent");
        if (parent && !mapping_.contains(*parent))
            chat_.warnings.push_back("Missing parent for node " + std::string{id});
        chat_.messages.push_back(
            {.id = message_id(chat_.id, id),
             .source_id = std::string{id},
             .parent_id = std::move(parent),
             .role = std::string{base::text(base::member(message, "author"), "role", "unknown")},
             .text = text_of(base::member(message, "content")),
             .timestamp = base::member(message, "create_time"),
             .metadata = without_text(message)});
    }

    const Json& mapping_;
    ImportedConversation& chat_;
    std::unordered_map<std::string_view, std::size_t> depths_;
};

// Conversations with a list of messages

// Returns the id, with a number appended if it was used before: some exports repeat ids, and both messages
// are kept. `used` contains the last number tried for each id.
std::string make_unique_id(std::string id, std::unordered_map<std::string, int>& used) {
    const auto [known, is_new] = used.emplace(id, 1);
    if (is_new) return id;
    int& number = known->second;
    std::string candidate;
    do
        candidate = id + '#' + std::to_string(++number);
    while (!used.emplace(candidate, 1).second);
    return candidate;
}

// Returns the pages and programs that Claude wrote beside its answers. Exports contain them only in its tool
// calls.
Json artifacts_in(const Json& entry) {
    Json artifacts = Json::array();
    for (const Json& block : base::array(entry, "content")) {
        const Json& input = base::member(block, "input");
        if (!base::text_equals(block, "name", "artifacts") || !base::member(input, "content").is_string())
            continue;
        Json& artifact = artifacts.emplace_back(Json::object());
        for (const char* const key : {"title", "type", "language", "content"})
            artifact[key] = base::text(input, key);
    }
    return artifacts;
}

void read_list_of_messages(const Json& entries, ImportedConversation& chat) {
    std::unordered_map<std::string, int> used;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const Json& entry = entries[i];
        const std::string source = make_unique_id(
            text_or(first_of(entry, {"uuid", "id"}), ("message-" + std::to_string(i)).c_str()), used);
        std::string role = text_or(first_of(entry, {"sender", "role"}), "unknown");
        if (role == "human") role = "user";
        const Json* const parent = first_of(entry, {"parent_message_uuid", "parent_uuid"});
        chat.messages.push_back({.id = message_id(chat.id, source),
                                 .source_id = source,
                                 .parent_id = parent && parent->is_string()
                                                  ? std::optional{parent->get<std::string>()}
                                                  : std::nullopt,
                                 .role = std::move(role),
                                 .text = text_of(copy_or_null(first_of(entry, {"text", "content"}))),
                                 .timestamp = copy_or_null(first_of(entry, {"created_at", "timestamp"})),
                                 .metadata = without_text(entry)});
        if (Json artifacts = artifacts_in(entry); !artifacts.empty())
            chat.messages.back().metadata["artifacts"] = std::move(artifacts);
        // A message that is private to its chat stays so.
        if (const auto private_marker =
                base::optional_text(base::member(entry, "source_metadata"), store::only_for))
            chat.messages.back().metadata[store::only_for] = *private_marker;
    }
}

void read_messages(const Json& record, ImportedConversation& chat) {
    const Json& mapping = base::member(record, "mapping");
    if (mapping.is_object()) return MessageTree{mapping, chat}.read();
    const Json* const entries = first_of(record, {"chat_messages", "messages"});
    if (!entries || !entries->is_array())
        throw Failure{"Unknown conversation schema: expected mapping, chat_messages or messages"};
    read_list_of_messages(*entries, chat);
}

void add_warnings(const Json& record, ImportedConversation& chat) {
    const Json& session = base::member(record, "sessionImport");
    if (const auto notice = base::optional_text(session, "notice")) chat.warnings.push_back(*notice);
    for (const std::string& skipped : base::texts(session, "skipped"))
        chat.warnings.push_back("Skipped session " + skipped);
    if (chat.messages.empty())
        chat.warnings.emplace_back("No displayable messages; original record is retained");
    const auto has_files = [](const ImportedMessage& message) {
        return first_of(message.metadata, {"attachments", "files"}) != nullptr;
    };
    if (std::ranges::any_of(chat.messages, has_files))
        chat.warnings.emplace_back("Attachment metadata retained; archive files are not opened or uploaded");
}

// Returns a title made from the first requests, for the many chats without one.
std::optional<std::string> title_of(const ImportedConversation& chat) {
    constexpr std::size_t max_requests = 30;
    std::vector<Json> first;
    for (const ImportedMessage& message : chat.messages) {
        if (first.size() == max_requests) break;
        if (message.role == "user") first.push_back({{"role", message.role}, {"text", message.text}});
    }
    return store::title_from_messages(first);
}

}  // namespace

std::string_view account_provider(std::string_view source) {
    if (source == "codex") return "openai";
    return source == "claude-code" ? "anthropic" : source;
}

std::string conversation_id(std::string_view provider, std::string_view account, std::string_view source) {
    return base::sha256_hex(std::string{provider} + ':' + std::string{account} + ':' + std::string{source});
}

std::string message_id(std::string_view conversation, std::string_view source) {
    return base::sha256_hex(std::string{conversation} + ':' + std::string{source});
}

std::string text_of(const Json& content) {
    if (content.is_string()) return content.get<std::string>();
    std::string text;
    if (content.is_array()) {
        for (const Json& part : content) {
            const std::string piece = text_of(part);
            if (piece.empty()) continue;
            if (!text.empty()) text += '\n';
            text += piece;
        }
    } else if (const Json* const text_member = find(content, "text");
               text_member && text_member->is_string()) {
        text = text_member->get<std::string>();
    } else if (const Json* const inner = first_of(content, {"parts", "content"})) {
        text = text_of(*inner);
    }
    return text;
}

store::ImportedConversation read_chat_record(std::string_view provider, std::string_view account,
                                             Json record) {
    ImportedConversation chat;
    chat.provider = provider_of(provider, record);
    chat.account_id = account;
    chat.source_id = source_id_of(record);
    chat.id = conversation_id(chat.provider, account, chat.source_id);
    const Json* const title = first_of(record, {"title", "name"});
    chat.title = text_or(title, "Untitled conversation");
    chat.timestamp = copy_or_null(first_of(record, {"create_time", "created_at"}));
    chat.current_node = base::optional_text(record, "current_node");
    read_messages(record, chat);
    // Session logs have no start time, and without one the chat would be last in lists.
    if (chat.timestamp.is_null() && !chat.messages.empty()) chat.timestamp = chat.messages.back().timestamp;
    add_warnings(record, chat);
    if (base::trim(text_or(title, "")).empty()) chat.shown_title = title_of(chat);
    chat.raw = std::move(record);
    return chat;
}

}  // namespace imports
