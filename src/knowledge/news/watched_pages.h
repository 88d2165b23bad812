#pragma once

#include <stop_token>
#include <string>
#include <vector>

#include "store/connection.h"

namespace news {

struct WatchedPage {
    std::string address;
    std::string text;  // or "[PAGE NOT AVAILABLE: …]"
};

std::vector<WatchedPage> load_pages(const std::vector<std::string>& addresses, const std::stop_token& stop);

// What has changed since the copies of a schedule's last check; empty when nothing has. A page without a copy
// counts as changed.
std::string compare_with_copies(store::Connection& db, std::string_view schedule,
                                const std::vector<WatchedPage>& pages);

void save_copies(store::Connection& db, std::string_view schedule, const std::vector<WatchedPage>& pages);
void delete_copies(store::Connection& db, std::string_view schedule);

}  // namespace news
