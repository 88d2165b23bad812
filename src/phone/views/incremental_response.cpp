#include "phone/views/incremental_response.h"

#include <fmt/format.h>

namespace phone {

namespace {

constexpr std::size_t max_remembered = 1000;

std::string etag_of(std::string_view bytes) {
    std::uint32_t sum = 0x811C9DC5;
    for (const char byte : bytes)
        sum = (sum ^ static_cast<unsigned char>(byte)) * 0x01000193;
    return fmt::format("{}-{:08x}", bytes.size(), sum);
}

}  // namespace

void IncrementalResponse::update(const Json& object) {
    ++version_;
    if (std::erase_if(members_, [&](const auto& member) { return !object.contains(member.first); }) > 0)
        sent_versions_.clear();  // only a full response can tell that a member is gone
    for (const auto& [name, value] : object.items()) {
        Member& member = members_[name];
        std::string text = base::serialize_json(value);
        if (member.text != text) member = {std::move(text), version_};
    }
}

std::string IncrementalResponse::changes_since(const std::string& known_etag) {
    const auto previous = sent_versions_.find(known_etag);
    const bool is_delta = previous != sent_versions_.end();
    const std::uint64_t since = is_delta ? previous->second : 0;
    std::string answer;
    for (const auto& [name, member] : members_) {
        if (member.changed_at <= since) continue;
        answer.append(answer.empty() ? "{\"" : ",\"").append(name).append("\":").append(member.text);
    }
    if (answer.empty()) return "{}";
    answer += is_delta ? ",\"since\":\"" + known_etag + "\"}" : "}";
    if (sent_versions_.size() == max_remembered) sent_versions_.clear();
    sent_versions_[etag_of(answer)] = version_;
    return answer;
}

}  // namespace phone
