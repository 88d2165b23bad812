#include "knowledge/feeds/service_cache.h"

#include <map>
#include <mutex>
#include <optional>

#include "base/failure.h"
#include "base/guarded.h"
#include "base/time.h"

namespace feeds {

namespace {

class ResponseCache {
  public:
    std::optional<Json> find(const std::string& key, std::optional<std::chrono::seconds> max_age = {}) {
        const std::lock_guard lock{mutex_};
        const auto found = entries_.find(key);
        if (found == entries_.end()) return std::nullopt;
        const std::chrono::seconds age{base::now_seconds() - found->second.at};
        // The age is negative if the clock was set back.
        if (max_age && (age >= *max_age || age.count() < 0)) return std::nullopt;
        return found->second.value;
    }
    void insert(const std::string& key, const Json& value) {
        constexpr std::size_t max_entries = 32;
        const std::lock_guard lock{mutex_};
        if (entries_.size() >= max_entries) entries_.clear();
        entries_.insert_or_assign(key, Entry{base::now_seconds(), value});
    }
    void remove(std::string_view prefix) {
        const std::lock_guard lock{mutex_};
        std::erase_if(entries_, [&](const auto& answer) { return answer.first.starts_with(prefix); });
    }

  private:
    struct Entry {
        std::int64_t at;
        Json value;
    };
    std::mutex mutex_;
    std::map<std::string, Entry> entries_ GUARDED_BY(mutex_);
};

ResponseCache& response_cache() {
    // Never destroyed: a service may answer while the program ends.
    static ResponseCache* const cache = new ResponseCache;
    return *cache;
}

}  // namespace

net::Response query_service(const std::string& url, const char* error_message, net::Headers headers) {
    constexpr std::chrono::seconds timeout{8};
    if (net::header(headers, "User-Agent").empty()) headers.emplace_back("User-Agent", "Tavrel");
    try {
        net::Response response = net::send({.url = url,
                                            .headers = std::move(headers),
                                            .timeout = timeout,
                                            .connect_timeout = timeout,
                                            .max_bytes = 256 << 10,
                                            .redirects = 2});
        const bool is_redirect = response.status / 100 == 3 && !response.header("location").empty();
        if (!is_redirect) return response;
    } catch (const net::HttpFailure& failure) {
        if (failure.reason == net::HttpFailure::too_large) throw Failure{"The service answer is too large"};
        if (failure.response_started) throw Failure{"The service answer was cut off"};
    } catch (const Failure&) {
        // The token has characters that can't be sent.
    }
    throw Failure{error_message};
}

Json parse_response(const net::Response& response) {
    std::optional<Json> answer = base::parse_json(response.body);
    if (!answer) throw Failure{"Invalid service answer"};
    return *std::move(answer);
}

Json cached_response(const std::string& key, std::chrono::seconds max_age,
                     const std::function<Json()>& fetch) {
    if (std::optional<Json> cached = response_cache().find(key, max_age)) return *std::move(cached);
    try {
        Json fetched = fetch();
        response_cache().insert(key, fetched);
        return fetched;
    } catch (const Failure& failure) {
        std::optional<Json> cached = response_cache().find(key);
        if (!cached) return {{"error", failure.what()}};
        if (cached->is_object() || cached->is_null()) (*cached)["stale"] = true;
        return *std::move(cached);
    }
}

void clear_cached_responses(std::string_view prefix) {
    response_cache().remove(prefix);
}

}  // namespace feeds
