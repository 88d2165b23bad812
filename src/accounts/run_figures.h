#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "accounts/run_pictures.h"
#include "store/cached_list.h"
#include "store/purposes.h"

// Figures of all runs for statistics, reports and the journal, which then don't have to open the runs. The
// string views stay valid until the program ends.
namespace accounts {

enum Tokens { input, output, cache_read, cache_write, reasoning, total, token_kinds };
inline constexpr std::uint64_t not_reported = ~std::uint64_t{0};

// One account's part in a run.
struct RunShare {
    std::string_view account;
    std::string_view model;           // the one that was chosen
    std::string_view answered_model;  // the one that answered, if reported
    std::string_view identity_group;  // of the user who was signed in
    std::string_view plan;
    std::optional<std::int64_t> plan_observed_at;  // when the plan was observed
    std::array<std::uint64_t, token_kinds> tokens;
    bool is_measured = false;  // some token counts are known
    bool is_partial = false;   // some token counts may be missing
    bool has_several_models = false;
    std::optional<bool> has_cache_in_input;
};

struct RunFigures {
    std::int64_t row;  // rowid of the task, for store::load_row()
    const store::Purpose* purpose;
    std::string_view status;
    std::string_view conversation;
    std::string_view agent;
    std::string_view project;
    bool is_hidden;                       // omitted from lists
    std::optional<std::int64_t> created;  // seconds since 1970
    std::optional<std::int64_t> finished;
    std::string_view usage_source;      // source of the token counts, such as "codex official CLI"
    std::uint64_t tokens = 0;           // total of the run, as far as known
    RunShare share;                     // of the account that finished the run
    std::vector<RunShare> earlier;      // of the accounts that worked on it before
    std::vector<PictureHash> pictures;  // sorted
};

// All runs, oldest first.
using AllRuns = std::shared_ptr<const store::CachedList<RunFigures>>;
AllRuns run_figures(store::Workspace& workspace);

}  // namespace accounts
