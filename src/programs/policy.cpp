#include "programs/policy.h"

#include "base/failure.h"
#include "base/json.h"

namespace programs {

namespace {

using Ordered = nlohmann::ordered_json;

// Returns a member of a record, which may also be stored as an array of its values.
const Json& value(const Json& record, std::size_t position, const char* name) {
    if (record.is_array()) return record.at(position);
    return record.at(name);
}

ApprovedProgram read_program(const Json& record) {
    return {value(record, 0, "exe").get<std::string>(),
            value(record, 1, "prefix").get<std::vector<std::string>>()};
}

}  // namespace

std::string serialize_policy(const Policy& policy) {
    Ordered programs = Ordered::object();
    for (const auto& [name, program] : policy.programs)
        programs[name] = Ordered{{"exe", program.file.string()}, {"prefix", program.prefix_arguments}};
    return Ordered{
        {"root", policy.root.string()},
        {"home", policy.home.string()},
        {"codex", policy.bubblewrap.string()},  // the file format's name for the program that confines
        {"programs", std::move(programs)},
        {"signIns", policy.sign_ins}}
        .dump();
}

Policy read_policy(std::string_view text) {
    return base::or_fail("Invalid sandbox policy", [&] {
        const Json record = base::parse_json(text).value();
        Policy policy{value(record, 0, "root").get<std::string>(),
                      value(record, 1, "home").get<std::string>(),
                      value(record, 2, "codex").get<std::string>(),
                      {}};
        const Json& programs = value(record, 3, "programs");
        if (!programs.is_object()) throw Failure{"No programs"};
        for (const auto& [name, program] : programs.items())
            policy.programs.emplace(name, read_program(program));
        policy.sign_ins = base::texts(record, "signIns");
        return policy;
    });
}

}  // namespace programs
