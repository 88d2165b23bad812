#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "store/connection.h"

// The support report that users send when something went wrong. It contains counts, sizes, states and error
// messages, and nothing that the user or an agent wrote.
namespace support {

std::string system_line();  // "Debian GNU/Linux 12 (bookworm), Linux 6.1.0"

// Never fails: unreadable data is reported as missing.
std::string build_report(store::Connection& db, const std::filesystem::path& profile, std::int64_t now,
                         const std::string& system);

// Returns the error message of a failed run without text that comes from agent programs or services.
std::string describe_failed_run(std::string_view error);

// The last report that the user has seen. Only that one can be saved or sent, with its token.
class ReportPreview {
  public:
    std::string save(std::string report);  // returns the token
    std::string report_for(const std::optional<std::string>& token) const;

  private:
    mutable std::mutex mutex_;
    std::string token_ GUARDED_BY(mutex_);
    std::string report_ GUARDED_BY(mutex_);
};

}  // namespace support
