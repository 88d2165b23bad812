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

// Feedback from users to the maker of the app. Each report is kept in a folder of its own, even after a
// restart, until the maker's service has accepted or refused it.
namespace support {

std::size_t count_queued_reports(const std::filesystem::path& profile);

class Feedback {
  public:
    // `service` is an origin such as "https://example.com". Without one, reports are only stored.
    Feedback(std::filesystem::path profile, std::optional<std::string> service);

    // Stores the feedback from the page with the support report that the user has seen (empty: none), and
    // tries to deliver it. Returns {status: "sent", id} or {status: "queued"}.
    Json send(const Json& input, const std::string& diagnostics, const std::stop_token& stop = {});

    void send_queued(const std::stop_token& stop);  // tries once to deliver each waiting report

  private:
    class Reservation;
    // Returns the id that the service has given the report, nullopt if it has to wait. Fails if it was
    // refused.
    std::optional<std::string> deliver(const std::filesystem::path& report,
                                       const std::stop_token& stop) const;

    const std::filesystem::path folder_;
    const std::optional<std::string> service_;
    std::mutex mutex_;
    std::set<std::string> reserved_ GUARDED_BY(mutex_);  // names of the reports' folders
};

}  // namespace support
