#include "vision/photos.h"

#include <optional>
#include <thread>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "net/form.h"
#include "net/hosts.h"
#include "pictures/photo.h"
#include "vision/boards.h"
#include "vision/pictures.h"
#include "vision/rules.h"
#include "vision/web.h"

namespace vision {

namespace {

std::string license_of(const Json& found) {
    const std::string name = base::ascii_lower(base::text(found, "license"));
    std::string license;
    for (const char c : name)
        license += c >= 'a' && c <= 'z' ? static_cast<char>(c - 0x20) : c;
    license.append(" ").append(base::text(found, "license_version"));
    return std::string{base::trim(license)};
}

Json read_photo_result(const Json& found) {
    const std::string_view url = base::text(found, "url");
    return {{"id", base::member(found, "id")},
            {"title", clean_board_text(base::text(found, "title"), 120)},
            {"thumbnail", base::text(found, "thumbnail", url)},
            {"url", url},
            {"author", clean_board_text(base::text(found, "creator"), 120)},
            {"license", license_of(found)},
            {"link", base::member(found, "foreign_landing_url")},
            {"source", base::member(found, "source")}};
}

std::string query_photo_service(const std::string& query) {
    constexpr std::size_t max_bytes = 3 << 20;
    net::Request request =
        web_request(std::string{net::service_origin("openverse")} + "/v1/images/?" +
                        net::encode_fields({{"q", query}, {"page_size", "20"}, {"mature", "false"}}),
                    max_bytes);
    request.truncate_body = true;
    try {
        net::Response answer = net::send(request);
        if (!answer.is_success()) throw Failure{"The photo search answered " + std::to_string(answer.status)};
        return std::move(answer.body);
    } catch (const net::HttpFailure& failure) {
        throw Failure{failure.response_started ? "The photo search broke off"
                                               : "The photo search did not answer"};
    }
}

// Returns a data URL, empty if there is no picture.
std::string make_picture_preview(std::string_view url) {
    constexpr pictures::Size box{360, 360};
    constexpr int quality = 80;
    try {
        const Download file = fetch_board_download(check_board_web_address(url), max_picture_bytes);
        const auto whole = [&](pictures::Size photo) { return std::vector{pictures::fit(photo, box)}; };
        const auto made = pictures::module().read(file.bytes, whole, {.filter = pictures::Filter::average});
        return "data:image/jpeg;base64," + base::base64(pictures::module().write_jpeg(made.front(), quality));
    } catch (const std::exception&) {
        return {};
    }
}

// Runs `work` for all addresses at the same time, since it mostly waits for servers.
template <class Work>
std::vector<std::string> for_each_address(const std::vector<std::string>& urls, const Work& work) {
    std::vector<std::string> results(urls.size());
    std::vector<std::jthread> threads;
    for (std::size_t i = 0; i < urls.size(); ++i)
        threads.emplace_back([&, i] { results[i] = work(urls[i]); });
    threads.clear();
    return results;
}

std::vector<std::string> limit_to(std::vector<std::string> urls, std::size_t limit) {
    if (urls.size() > limit) urls.resize(limit);
    return urls;
}

Json fields_for(const std::string& url, const Json& request) {
    Json fields{{"url", base::text(request, "page", url)}};
    for (const char* const member : {"note", "source", "tags", "area"})
        fields[member] = base::member(request, member);
    const Json& credits = base::member(request, "credits");
    if (credits.is_object() && credits.contains(url)) {
        fields["credit"] = credits[url];
        fields["title"] = base::member(credits[url], "title");
    }
    return fields;
}

std::string find_unloaded_url(store::Connection& db, std::string_view board, std::string_view id) {
    const store::Record loaded = load_board(db, board);
    for (const Json& card : base::array(*loaded, "cards"))
        if (base::text_equals(card, "id", id) && base::flag(card, unloaded))
            return std::string{base::text(card, "url")};
    throw Failure{"Unknown card"};
}

}  // namespace

Json search_photo_service(std::string_view query) {
    const std::string cleaned_query = clean_board_text(query, 100);
    if (base::trim(cleaned_query).empty()) throw Failure{"Type what the photo should show"};
    const std::optional<Json> answer = base::parse_json(query_photo_service(cleaned_query));
    if (!answer) throw Failure{"The photo search answered something unexpected"};
    Json photos = Json::array();
    for (const Json& found : base::array(*answer, "results"))
        if (base::member(found, "url").is_string()) photos.push_back(read_photo_result(found));
    return photos;
}

Json preview_picture_addresses(std::vector<std::string> urls) {
    constexpr std::size_t limit = 24;
    urls = limit_to(std::move(urls), limit);
    std::vector<std::string> made = for_each_address(urls, make_picture_preview);
    Json previews = Json::object();
    for (std::size_t i = 0; i < urls.size(); ++i)
        if (!made[i].empty()) previews[urls[i]] = std::move(made[i]);
    return previews;
}

Json import_board_images(const store::Profile& profile, std::string_view board, const Json& request) {
    constexpr std::size_t limit = 12;
    const std::vector<std::string> urls = limit_to(base::texts(request, "urls"), limit);
    const std::vector<std::string> pictures = for_each_address(urls, [&](const std::string& url) {
        try {
            return fetch_board_picture(profile.folder, url);
        } catch (const std::exception&) {
            return std::string{};
        }
    });
    Json added = Json::array();
    int failed = 0;
    try {
        for (std::size_t i = 0; i < urls.size(); ++i) {
            if (pictures[i].empty()) {
                ++failed;
                continue;
            }
            const Json card = build_image_card(profile.folder, pictures[i], fields_for(urls[i], request));
            added.push_back(save_board_card(*profile.workspace.lock(), board, card));
        }
    } catch (const std::exception&) {
        release_orphan_pictures(*profile.workspace.lock(), profile.folder, pictures);
        throw;
    }
    return {{"added", std::move(added)}, {"failed", failed}};
}

Json load_card_picture(const store::Profile& profile, std::string_view board, std::string_view id) {
    const std::string url = find_unloaded_url(*profile.workspace.lock(), board, id);
    const std::string picture = fetch_board_picture(profile.folder, url);
    const Json card = build_image_card(profile.folder, picture, {{"id", id}});
    const auto db = profile.workspace.lock();
    try {
        find_unloaded_url(*db, board, id);  // fails if the user has removed it meanwhile
        return save_board_card(*db, board, card, {{unloaded, nullptr}});
    } catch (const std::exception&) {
        release_orphan_pictures(*db, profile.folder, {picture});
        throw;
    }
}

}  // namespace vision
