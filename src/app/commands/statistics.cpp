#include "app/commands/areas.h"
#include "app/services.h"
#include "statistics/usage.h"
#include "statistics/work.h"

namespace app {

namespace {

Json summarize_work(Services& services, const Arguments& arguments) {
    return statistics::summarize_work(*services.workspace, arguments.uint64("days"));
}

Json report_usage(Services& services, const Arguments& arguments) {
    return statistics::report_usage(*services.workspace, arguments.uint64("since"));
}

}  // namespace

std::vector<Command> statistics_commands() {
    return {
        {"stats_action", {{"days", Kind::uint32}}, summarize_work},
        {"usage_report", {{"since", Kind::uint64}}, report_usage},
    };
}

}  // namespace app
