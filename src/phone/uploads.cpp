#include "phone/uploads.h"

#include <cstring>
#include <fcntl.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "net/url.h"
#include "phone/request.h"
#include "promotion/media_files.h"

namespace phone {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_upload_bytes = 100 << 20;
constexpr std::size_t max_name_length = 120;  // characters
constexpr std::size_t max_name_bytes = 240;   // file systems allow 255
constexpr const char* not_saved = "Soubor se nepodařilo uložit.";

std::string sanitize_file_name(std::string_view raw_name) {
    const std::string decoded =
        base::valid_utf8(net::percent_decode(base::replace_all(std::string{raw_name}, "+", " ")));
    std::string_view rest = decoded;
    if (const auto slash = rest.find_last_of("/\\"); slash != std::string_view::npos)
        rest.remove_prefix(slash + 1);
    std::string cleaned;
    while (!rest.empty()) {
        const char32_t c = base::next_character(rest);
        const bool is_forbidden = c < 0x20 || (0x7F <= c && c <= 0x9F) ||
                                  (c < 0x80 && std::strchr("<>:\"|?*", static_cast<char>(c)));
        if (!is_forbidden) base::append_character(cleaned, c);
    }
    std::string_view name =
        base::first_bytes(base::first_characters(cleaned, max_name_length), max_name_bytes);
    constexpr std::string_view dots_and_spaces = " .";
    name.remove_prefix(std::min(name.find_first_not_of(dots_and_spaces), name.size()));
    return std::string{name.substr(0, name.find_last_not_of(dots_and_spaces) + 1)};
}

class TooLarge : public std::exception {};

void write_body(net::BodyReader& body, int file) {
    std::size_t size = 0;
    for (;;) {
        const std::string_view piece =
            base::or_fail("Soubor se nepodařilo přečíst.", [&] { return body.read(); });
        if (piece.empty()) return;
        size += piece.size();
        if (size > max_upload_bytes) throw TooLarge{};
        base::or_fail(not_saved, [&] { base::write_all(file, piece); });
    }
}

// Replaces a phone's photo, which agents can't read, by a JPEG if this system can convert it.
fs::path convert_for_agents(const fs::path& file) {
    const auto jpeg = promotion::phone_photo_to_jpeg(file);
    if (!jpeg) return file;
    const fs::path converted = fs::path{file}.replace_extension("jpg");
    base::or_fail(not_saved, [&] { base::write_file(converted, *jpeg); });
    fs::remove(file);
    return converted;
}

// Saves the file. Its name appears only when it is complete, so that nobody reads half of it.
fs::path save_upload(const fs::path& profile, const std::string& name, net::BodyReader& body) {
    const fs::path folder = upload_folder(profile) / base::new_uuid();
    const fs::path unfinished = folder / (".tmp" + base::hex(base::random_bytes(3)));
    try {
        const base::Descriptor file = base::or_fail(not_saved, [&] {
            base::make_private_folder(folder);
            base::Descriptor created{
                ::open(unfinished.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)};
            if (!created) throw Failure{std::strerror(errno)};
            return created;
        });
        write_body(body, file.get());
        if (::link(unfinished.c_str(), (folder / name).c_str()) != 0) throw Failure{not_saved};
        base::or_fail(not_saved, [&] { base::sync_file(folder / name); });  // the phone deletes its copy
        fs::remove(unfinished);
        return convert_for_agents(folder / name);
    } catch (const std::exception&) {
        std::error_code ignored;
        fs::remove_all(folder, ignored);
        throw;
    }
}

}  // namespace

fs::path upload_folder(const fs::path& profile) {
    return profile / "attachments" / "mobile";
}

net::ServerResponse handle_phone_upload(const fs::path& profile, const net::ServerRequest& request) {
    const std::string name = sanitize_file_name(request.header("X-File-Name"));
    if (name.empty()) return error_response("Soubor nemá název.");
    try {
        const fs::path path = save_upload(profile, name, *request.body_reader);
        return json_response(Json{{"name", path.filename().string()}, {"path", path.string()}});
    } catch (const TooLarge&) {
        return error_response("Soubor je větší než 100 MB.", 413);
    }
}

}  // namespace phone
