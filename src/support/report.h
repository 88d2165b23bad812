#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "store/connection.h"

// What a person sends when something went wrong. It holds counts, sizes, states and the wording of failures,
// and nothing that the person wrote or an agent answered.
namespace support {

std::string system_line();  // "Debian GNU/Linux 12 (bookworm), Linux 6.1.0"

// Never fails: what cannot be read is told as none.
std::string write_report(store::Connection& db, const std::filesystem::path& profile, std::int64_t now,
                         const std::string& system);

// The wording of a failed run, without what others said in it.
std::string describe_failed_run(std::string_view error);

// Only what the person has seen is saved or sent: the last report, by the token that came with it.
class Preview {
  public:
    std::string keep(std::string report);  // gives the token
    std::string written(const std::optional<std::string>& token) const;

  private:
    mutable std::mutex mutex_;
    std::string token_ GUARDED_BY(mutex_);
    std::string report_ GUARDED_BY(mutex_);
};

}  // namespace support
