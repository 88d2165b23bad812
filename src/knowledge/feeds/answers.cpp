#include "knowledge/feeds/answers.h"

#include <map>
#include <mutex>
#include <optional>

#include "base/failure.h"
#include "base/guarded.h"
#include "base/time.h"

namespace feeds {

namespace {

class Answers {
  public:
    std::optional<Json> find(const std::string& key, std::optional<std::chrono::seconds> young = {}) {
        const std::lock_guard held{mutex_};
        const auto found = answers_.find(key);
        if (found == answers_.end()) return std::nullopt;
        const std::chrono::seconds age{base::now_seconds() - found->second.at};
        // The age is negative if the clock was set back.
        if (young && (age >= *young || age.count() < 0)) return std::nullopt;
        return found->second.value;
    }
    void keep(const std::string& key, const Json& value) {
        constexpr std::size_t most = 32;
        const std::lock_guard held{mutex_};
        if (answers_.size() >= most) answers_.clear();
        answers_.insert_or_assign(key, Answer{base::now_seconds(), value});
    }
    void forget(std::string_view prefix) {
        const std::lock_guard held{mutex_};
        std::erase_if(answers_, [&](const auto& answer) { return answer.first.starts_with(prefix); });
    }

  private:
    struct Answer {
        std::int64_t at;
        Json value;
    };
    std::mutex mutex_;
    std::map<std::string, Answer> answers_ GUARDED_BY(mutex_);
};

Answers& answers() {
    static Answers* const kept = new Answers;  // never destroyed: a service may answer while the program ends
    return *kept;
}

}  // namespace

net::Response ask_feed(const std::string& address, const char* silent, net::Headers headers) {
    constexpr std::chrono::seconds patience{8};
    if (net::header(headers, "User-Agent").empty()) headers.emplace_back("User-Agent", "Tavrel");
    try {
        net::Response response = net::send({.url = address,
                                            .headers = std::move(headers),
                                            .time = patience,
                                            .connect_time = patience,
                                            .most_bytes = 256 << 10,
                                            .redirects = 2});
        const bool leads_on = response.status / 100 == 3 && !response.header("location").empty();
        if (!leads_on) return response;
    } catch (const net::HttpFailure& failure) {
        if (failure.reason == net::HttpFailure::too_large) throw Failure{"The service answer is too large"};
        if (failure.has_begun) throw Failure{"The service answer was cut off"};
    } catch (const Failure&) {
        // The token has characters that can't be sent.
    }
    throw Failure{silent};
}

Json read_answer(const net::Response& response) {
    std::optional<Json> answer = base::read_json(response.body);
    if (!answer) throw Failure{"Invalid service answer"};
    return *std::move(answer);
}

Json kept_answer(const std::string& key, std::chrono::seconds young, const std::function<Json()>& fetch) {
    if (std::optional<Json> kept = answers().find(key, young)) return *std::move(kept);
    try {
        Json fetched = fetch();
        answers().keep(key, fetched);
        return fetched;
    } catch (const Failure& failure) {
        std::optional<Json> kept = answers().find(key);
        if (!kept) return {{"error", failure.what()}};
        if (kept->is_object() || kept->is_null()) (*kept)["stale"] = true;
        return *std::move(kept);
    }
}

void forget_answers(std::string_view prefix) {
    answers().forget(prefix);
}

}  // namespace feeds
