#pragma once

#include <stop_token>
#include <string>
#include <vector>

#include "store/connection.h"

namespace news {

struct WatchedPage {
    std::string address;
    std::string text;  // or "[PAGE NOT AVAILABLE: …]"
    bool is_readable() const;
};

std::vector<WatchedPage> load_pages(const std::vector<std::string>& addresses, const std::stop_token& stop);

// What has changed since the copies of a schedule's last check; empty when nothing has. A page without a copy
// counts as changed. Copies whose change went to a task that was not completed don't count: the person was
// never told, so the ones before them do.
std::string compare_with_copies(store::Connection& db, std::string_view schedule,
                                const std::vector<WatchedPage>& pages);

// `task` is the one that tells the person of the change, if there was one.
void save_copies(store::Connection& db, std::string_view schedule, const std::vector<WatchedPage>& pages,
                 std::string_view task = {});
// The task has told what it was given. Where that was given to an earlier one first, which failed, the person
// knows it all the same.
void note_told(store::Connection& db, std::string_view schedule, const Json& task);
void delete_copies(store::Connection& db, std::string_view schedule);

}  // namespace news
