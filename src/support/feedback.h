#pragma once

#include <atomic>
#include <filesystem>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>

#include "base/guarded.h"
#include "base/json.h"

// What people tell the maker. Each report waits in a folder of its own until the maker's service has taken
// it, also over a restart.
namespace support {

std::size_t waiting_reports(const std::filesystem::path& profile);

class Feedback {
  public:
    // The service is an origin, "https://example.com"; without one the reports wait.
    Feedback(std::filesystem::path profile, std::optional<std::string> service);

    // Stores what the page sends, with the support report that the person has seen (empty: none), and tries
    // to deliver it. Gives {status: "sent", id} or {status: "queued"}.
    Json send(const Json& input, const std::string& diagnostics, const std::stop_token& stop = {});

    void send_waiting(const std::stop_token& stop);  // one look at all that wait

  private:
    class Work;
    // Gives the service's name for the report; nothing when it has to wait. Fails when it was refused.
    std::optional<std::string> deliver(const std::filesystem::path& report,
                                       const std::stop_token& stop) const;

    const std::filesystem::path folder_;
    const std::optional<std::string> service_;
    std::mutex mutex_;
    std::set<std::string> in_work_ GUARDED_BY(mutex_);  // by the name of their folder
};

}  // namespace support
