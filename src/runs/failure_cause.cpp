#include "runs/failure_cause.h"

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "providers/turn.h"

namespace runs {

namespace {

using Phrases = std::vector<std::string_view>;

// A kind of failure and how to recognize it. The first match counts.
struct FailureKind {
    std::string_view name;
    Phrases codes;  // status codes, matched as whole numbers
    Phrases phrases;
};
const std::vector<FailureKind> kinds = {
    {"long", {}, {"prompt is too long", "context length", "context_length", "maximum context"}},
    {"limit",
     {"429"},
     {"rate_limit", "rate limit", "too many requests", "usage limit", "limit reached", "hit your limit",
      "exhausted your daily quota"}},
    {"signin",
     {"401"},
     {"authentication_error", "token has expired", "token expired", "unauthorized", "invalid api key",
      "api key not valid", "not logged in", "please run /login", "log in again", "invalid credentials"}},
    {"busy",
     {"500", "502", "503", "504", "529"},
     {"overloaded", "internal server error", "bad gateway", "service unavailable", "gateway timeout",
      "api_error"}},
    {"network",
     {},
     {"timed out", "timeout", "econnreset", "etimedout", "enotfound", "fetch failed", "network",
      "stream disconnected", "connection error", "error sending request"}},
};

// Retries and changes of the account depend on these phrases. They are narrower than those above, since a
// wrong guess would cost a wait or an account.
const Phrases overloaded_phrases = {"overloaded", " 529", "(529)"};
const Phrases signed_out_phrases = {
    "failed to authenticate",  "oauth session expired",    "could not be refreshed", "401 unauthorized",
    "authentication required", "please run /login",        "invalid credentials",    "api key not valid",
    "run `codex login`",       "please set an auth method"};
const Phrases limit_phrases = {"usage limit",
                               "limit reached",
                               "hit your limit",
                               "rate limit",
                               "rate_limit",
                               "too many requests",
                               "quota exceeded",
                               "exceeded your current quota",
                               "insufficient_quota",
                               " 429",
                               "(429)",
                               "(402)",  // a service whose credit is used up
                               "resource_exhausted",
                               "resource exhausted",
                               "credit balance is too low",
                               "billing_hard_limit",
                               "tokens per min",
                               "requests per min",
                               "exhausted your daily quota"};

bool has_any(std::string_view text, const Phrases& phrases) {
    return std::ranges::any_of(
        phrases, [&](std::string_view phrase) { return text.find(phrase) != std::string_view::npos; });
}

// Whether the text contains the code as a whole number, not as part of a longer one.
bool has_code(std::string_view text, std::string_view code) {
    const auto is_digit = [&](std::size_t at) {
        return at < text.size() && text[at] >= '0' && text[at] <= '9';
    };
    for (std::size_t at = text.find(code); at != std::string_view::npos; at = text.find(code, at + 1)) {
        if (!(at > 0 && is_digit(at - 1)) && !is_digit(at + code.size())) return true;
    }
    return false;
}

// Whether the text names the limit of a plan, such as "You've hit your 5-hour limit".
bool mentions_limit(std::string_view text) {
    constexpr std::string_view hit = "hit your ";
    constexpr std::size_t max_name_length = 30;
    const std::size_t at = text.find(hit);
    return at != std::string_view::npos &&
           text.substr(at + hit.size(), max_name_length).find("limit") != std::string_view::npos;
}

}  // namespace

FailureCause classify_failure(std::string_view message) {
    const std::string text = base::lower(message);
    const bool has_limit = mentions_limit(text);
    const auto kind = std::ranges::find_if(kinds, [&](const FailureKind& one) {
        return std::ranges::any_of(one.codes, [&](std::string_view code) { return has_code(text, code); }) ||
               has_any(text, one.phrases);
    });
    const bool is_signed_out = has_any(text, signed_out_phrases);
    return {.is_overloaded = has_any(text, overloaded_phrases),
            .is_signed_out = is_signed_out,
            .is_limit = has_limit || has_any(text, limit_phrases),
            .kind = kind != kinds.end() ? kind->name
                    : has_limit         ? "limit"
                    : is_signed_out     ? "signin"
                                        : "other"};
}

FailureCause classify_failure(const std::exception& failure) {
    const auto* const failure_with_kind = dynamic_cast<const Failure*>(&failure);
    // Other folders have kinds of their own, for which there are no texts here.
    if (!failure_with_kind ||
        std::ranges::find(kinds, failure_with_kind->kind, &FailureKind::name) == kinds.end())
        return classify_failure(std::string_view{failure.what()});
    return {.is_signed_out = failure_with_kind->kind == providers::signed_out,
            .is_limit = failure_with_kind->kind == providers::limit_reached,
            .kind = failure_with_kind->kind};
}

}  // namespace runs
