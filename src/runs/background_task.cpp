#include "runs/background_task.h"

#include <algorithm>
#include <charconv>

#include "base/time.h"
#include "store/records.h"

namespace runs {

namespace {

// All numbers of a model's name: of two names, the one with the higher numbers is the newer model.
std::vector<std::uint32_t> numbers_in(std::string_view name) {
    constexpr std::string_view digits = "0123456789";
    std::vector<std::uint32_t> numbers;
    const char* const end = name.data() + name.size();
    for (std::size_t at = name.find_first_of(digits); at != std::string_view::npos;) {
        std::uint32_t number = 0;
        const auto [rest, error] = std::from_chars(name.data() + at, end, number);
        if (error == std::errc{}) numbers.push_back(number);
        at = name.find_first_of(digits, static_cast<std::size_t>(rest - name.data()));
    }
    return numbers;
}

}  // namespace

void queue_approved(store::Connection& db, Json task, std::string_view reason, const Json& approval) {
    task["status"] = "queued";
    task["logs"] = {reason};
    Json approved = {{"id", base::member(task, "id")},
                     {"status", "approved"},
                     {"at", base::now_seconds()},
                     {"permission", "read-only"}};
    approved.update(approval);
    store::save_record(db, store::Table::approvals, approved);
    store::save_record(db, store::Table::tasks, task);
}

std::string economy_model(const Json& account) {
    const std::string_view method = base::text(account, "method");
    if (method == "gemini-cli") return "flash";
    if (method == "claude-code") return "haiku";
    if (method != "codex") return {};
    std::vector<std::string> small = base::texts(account, "models");
    std::erase_if(small, [](const std::string& model) {
        return std::ranges::none_of(
            std::initializer_list<std::string_view>{"luna", "mini", "nano"},
            [&](std::string_view word) { return model.find(word) != std::string::npos; });
    });
    // The newest one; of equal ones the first.
    const auto best = std::ranges::max_element(small, {}, numbers_in);
    return best == small.end() ? std::string{} : *best;
}

}  // namespace runs
