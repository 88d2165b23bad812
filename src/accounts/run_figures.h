#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "accounts/run_pictures.h"
#include "store/kept_list.h"
#include "store/purposes.h"

// What statistics, reports and the journal need of every run, without opening the runs themselves. The texts
// are there for as long as the program runs.
namespace accounts {

enum Tokens { input, output, cache_read, cache_write, reasoning, total, token_kinds };
inline constexpr std::uint64_t not_told = ~std::uint64_t{0};

// What one account did of a run.
struct RunShare {
    std::string_view account;
    std::string_view model;           // the one that was chosen
    std::string_view answered_model;  // where the program told it
    std::string_view identity_group;  // of who was signed in
    std::string_view plan;
    std::optional<std::int64_t> plan_seen;  // when
    std::array<std::uint64_t, token_kinds> tokens;
    bool is_measured = false;  // some of them are known
    bool is_partial = false;   // and others may be missing
    bool has_several_models = false;
    std::optional<bool> has_cache_in_input;
};

struct RunFigures {
    std::int64_t row;  // of the task, for store::load_row()
    const store::Purpose* purpose;
    std::string_view status;
    std::string_view conversation;
    std::string_view agent;
    std::string_view project;
    bool is_hidden;                       // no list shows it
    std::optional<std::int64_t> created;  // seconds since 1970
    std::optional<std::int64_t> finished;
    std::string_view usage_source;      // what told the tokens, such as "codex official CLI"
    std::uint64_t tokens = 0;           // all that the run took, as far as it is known
    RunShare share;                     // of the account that ended it
    std::vector<RunShare> earlier;      // of those that it went on from
    std::vector<PictureMark> pictures;  // in order
};

// All runs, oldest first.
using AllRuns = std::shared_ptr<const store::KeptList<RunFigures>>;
AllRuns run_figures(store::Workspace& workspace);

}  // namespace accounts
