#include "restore_points/coverage.h"

#include <algorithm>
#include <fstream>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"

namespace restore_points {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_summary_names = 100;

// Returns the path as a string, or as base64 if it isn't valid UTF-8 and JSON can't contain it.
nlohmann::ordered_json path_value(const std::string& path) {
    if (base::is_utf8(path)) return path;
    return {{"base64", base::base64(path)}};
}

std::string read_path(const Json& value) {
    if (value.is_string()) return value.get<std::string>();
    const auto bytes = base::decode_base64(value.at("base64").get<std::string>());
    if (!bytes) throw std::invalid_argument{"path"};
    return *bytes;
}

std::vector<std::string> read_paths(const Json& record, const char* key) {
    std::vector<std::string> paths;
    if (!record.is_object() || !record.contains(key)) return paths;
    for (const auto& value : record.at(key))
        paths.push_back(read_path(value));
    return paths;
}

std::uint64_t read_count(const Json& value) {
    if (!value.is_number_unsigned()) throw std::invalid_argument{"count"};
    return value.get<std::uint64_t>();
}

fs::path restore_point_coverage_path(const fs::path& store, std::string_view id) {
    check_restore_point_id(id);
    return store / "coverage" / (base::ascii_lower(id) + ".json");
}

}  // namespace

void check_restore_point_id(std::string_view id) {
    const auto is_digit = [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
    };
    if (id.size() != 40 || !std::ranges::all_of(id, is_digit)) throw Failure{"Invalid restore point"};
}

std::string encode_restore_point_coverage(const Coverage& coverage) {
    using Ordered = nlohmann::ordered_json;
    const auto paths = [](const std::vector<std::string>& names) {
        Ordered list = Ordered::array();
        for (const auto& name : names)
            list.push_back(path_value(name));
        return list;
    };
    Ordered omitted = Ordered::array();
    for (const auto& [path, reason] : coverage.omitted) {
        omitted.push_back(Ordered::array({path_value(path), reason}));
    }
    Ordered record;
    record["included"] = coverage.included;
    record["bytes"] = coverage.bytes;
    record["omitted"] = std::move(omitted);
    record["excluded"] = paths(coverage.excluded);
    record["emptyFolders"] = paths(coverage.empty_folders);
    record["ownersAlone"] = paths(coverage.owner_only);
    Ordered uncovered = Ordered::array();
    for (const auto& [path, size, modified] : coverage.uncovered)
        uncovered.push_back(Ordered::array({path_value(path), size, modified}));
    record["unheld"] = std::move(uncovered);
    return record.dump();
}

Coverage decode_restore_point_coverage(std::string_view text) {
    return base::or_fail("Restore-point coverage is invalid", [&] {
        const Json record = base::parse_json(text).value();
        const bool is_list = record.is_array() && record.size() == 3;
        Coverage coverage;
        coverage.included = read_count(is_list ? record[0] : record.at("included"));
        coverage.bytes = read_count(is_list ? record[1] : record.at("bytes"));
        for (const auto& pair : is_list ? record[2] : record.at("omitted")) {
            if (pair.size() != 2) throw std::invalid_argument{"omitted"};
            coverage.omitted.push_back({read_path(pair.at(0)), pair.at(1).get<std::string>()});
        }
        coverage.excluded = read_paths(record, "excluded");
        coverage.empty_folders = read_paths(record, "emptyFolders");
        coverage.owner_only = read_paths(record, "ownersAlone");
        for (const Json& one : base::array(record, "unheld"))
            coverage.uncovered.push_back(
                {read_path(one.at(0)), one.at(1).get<std::uint64_t>(), one.at(2).get<std::int64_t>()});
        return coverage;
    });
}

void save_coverage(const fs::path& store, std::string_view id, const Coverage& coverage) {
    const auto file = restore_point_coverage_path(store, id);
    base::or_fail("Cannot save restore-point coverage", [&] {
        base::make_private_folder(file.parent_path());
        // Not synced here, which would wait for the whole restore point. That is synced soon afterwards.
        auto temporary_path = file;
        temporary_path += ".part";
        std::ofstream output;
        output.exceptions(std::ios::failbit | std::ios::badbit);
        output.open(temporary_path, std::ios::binary | std::ios::trunc);
        output << encode_restore_point_coverage(coverage);
        output.close();
        fs::rename(temporary_path, file);
    });
}

Coverage read_coverage(const fs::path& store, std::string_view id) {
    const auto file = restore_point_coverage_path(store, id);
    std::error_code error;
    if (fs::symlink_status(file, error).type() == fs::file_type::not_found) return {};
    const auto text = base::or_fail("Cannot read restore-point coverage",
                                    [&] { return base::read_file(file, std::size_t{1} << 30); });
    return decode_restore_point_coverage(text);
}

Json summarize(const Coverage& coverage) {
    Json omitted = Json::array();
    for (const auto& [path, reason] : coverage.omitted) {
        if (omitted.size() == max_summary_names) break;
        omitted.push_back({{"path", base::valid_utf8(path)}, {"reason", reason}});
    }
    Json excluded = Json::array();
    for (const auto& path : coverage.excluded) {
        if (excluded.size() == max_summary_names) break;
        excluded.push_back(base::valid_utf8(path));
    }
    return {{"includedIgnored", coverage.included},      {"includedIgnoredBytes", coverage.bytes},
            {"omittedCount", coverage.omitted.size()},   {"omitted", std::move(omitted)},
            {"excludedCount", coverage.excluded.size()}, {"excluded", std::move(excluded)}};
}

}  // namespace restore_points
