#include "phone/views/followed.h"

#include <fmt/format.h>

namespace phone {

namespace {

constexpr std::size_t most_kept = 1000;

std::string mark_of(std::string_view bytes) {
    std::uint32_t sum = 0x811C9DC5;
    for (const char byte : bytes)
        sum = (sum ^ static_cast<unsigned char>(byte)) * 0x01000193;
    return fmt::format("{}-{:08x}", bytes.size(), sum);
}

}  // namespace

void Followed::renew(const Json& object) {
    ++now_;
    if (std::erase_if(members_, [&](const auto& member) { return !object.contains(member.first); }) > 0)
        sent_.clear();  // only a full response can tell that a member is gone
    for (const auto& [name, value] : object.items()) {
        Member& member = members_[name];
        std::string text = base::write_json(value);
        if (member.text != text) member = {std::move(text), now_};
    }
}

std::string Followed::answer(const std::string& have) {
    const auto known = sent_.find(have);
    const bool goes_on = known != sent_.end();
    const std::uint64_t since = goes_on ? known->second : 0;
    std::string answer;
    for (const auto& [name, member] : members_) {
        if (member.changed <= since) continue;
        answer.append(answer.empty() ? "{\"" : ",\"").append(name).append("\":").append(member.text);
    }
    if (answer.empty()) return "{}";
    answer += goes_on ? ",\"since\":\"" + have + "\"}" : "}";
    if (sent_.size() == most_kept) sent_.clear();
    sent_[mark_of(answer)] = now_;
    return answer;
}

}  // namespace phone
