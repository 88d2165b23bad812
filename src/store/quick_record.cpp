#include "store/quick_record.h"

#include "base/failure.h"
#include "base/time.h"
#include "platform/seal.h"

namespace store {

QuickRecord::QuickRecord(std::string_view sealed) : json_(platform::open_sealed(sealed)) {
    thread_local simdjson::dom::parser parser;
    const std::size_t size = json_.size();
    json_.resize(size + simdjson::SIMDJSON_PADDING);
    simdjson::dom::element value;
    if (parser.parse(json_.data(), size, false).get(value)) throw Failure{"Invalid encrypted data"};
    is_object_ = !value.get_object().get(record_);
}

std::string_view QuickRecord::text(std::string_view member) const {
    std::string_view found;
    if (!is_object_ || record_[member].get_string().get(found)) return {};
    return found;
}

double QuickRecord::seconds(std::string_view member) const {
    simdjson::dom::element value;
    if (!is_object_ || record_[member].get(value)) return 0;
    double number = 0;
    if (!value.get_double().get(number)) return base::json_seconds(number);
    return base::json_seconds(std::string{text(member)});
}

}  // namespace store
