#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "promotion/brand.h"
#include "promotion/posting_plan.h"
#include "promotion/references.h"
#include "promotion/tools/tools.h"
#include "promotion/utc_offset.h"

// Tools for what agents remember about a project from run to run.
namespace media_tools {

namespace {

using store::Record;
using store::Table;

std::string rhythm_id(std::string_view project) {
    return "promo-rhythm-" + std::string{project};
}

Json upcoming_posts(const Call& call, const Json& slots) {
    const std::chrono::seconds now{base::now_seconds()};
    const std::chrono::minutes from_utc{promotion::utc_offset_minutes(call.db)};
    return promotion::upcoming_posts(slots, std::chrono::local_seconds{now + from_utc});
}

}  // namespace

Json set_brand(const Call& call) {
    return {{"brand", promotion::change_brand(call.db, call.project(), call.arguments)}};
}

Json get_brand(const Call& call) {
    const Record brand = promotion::load_brand(call.db, call.project());
    return {{"brand", brand ? *brand : Json()},
            {"notice", brand ? ""
                             : "No brand saved yet: ask the user for colours, language and logo, then call "
                               "set_brand."}};
}

Json set_rhythm(const Call& call) {
    const std::string project = call.project();
    const auto name = base::optional_text(call.arguments, "template");
    const Json slots = name ? promotion::template_slots(*name)
                            : promotion::parse_slots(base::member(call.arguments, "slots"));
    store::save_record(call.db, Table::settings,
                       {{"id", rhythm_id(project)}, {"projectId", project}, {"slots", slots}});
    return {{"slots", slots}, {"upcoming", upcoming_posts(call, slots)}};
}

Json get_rhythm(const Call& call) {
    const Record rhythm = store::load_record(call.db, Table::settings, rhythm_id(call.project()));
    const Json slots = rhythm ? base::array(*rhythm, "slots") : Json::array();
    return {{"slots", slots},
            {"upcoming", upcoming_posts(call, slots)},
            {"notice", rhythm ? "" : "No rhythm saved yet: propose one to the user, then call set_rhythm."}};
}

Json save_reference(const Call& call) {
    const std::string project = call.project();
    const std::string_view quote = base::trim(call.text("quote"));
    const bool consent = base::flag(call.arguments, "consent");
    if (quote.empty()) throw Failure{"A reference needs the customer's words"};
    if (consent && base::trim(call.text("consentNote")).empty())
        throw Failure{"Say in consentNote how the customer agreed to be quoted"};
    Json reference{{"id", "promo-reference-" + base::new_uuid()},
                   {"kind", "promo-reference"},
                   {"projectId", project},
                   {"quote", quote},
                   {"author", call.text("author")},
                   {"source", call.text("source")},
                   {"consent", consent},
                   {"consentNote", call.text("consentNote")},
                   {"photoAsset", base::member(call.arguments, "photoAsset")},
                   {"createdAt", base::now_seconds()}};
    store::save_record(call.db, Table::settings, reference);
    return {{"reference", std::move(reference)},
            {"notice", consent ? "" : "No consent recorded: do not publish this until the customer agrees."}};
}

Json list_references(const Call& call) {
    const std::string project = call.project();
    const bool include_all = base::flag(call.arguments, "includeWithoutConsent");
    Json references = Json::array();
    for (const Record& reference : promotion::project_references(call.db, project))
        if (include_all || base::flag(*reference, "consent")) references.push_back(*reference);
    return {{"references", std::move(references)}};
}

}  // namespace media_tools
