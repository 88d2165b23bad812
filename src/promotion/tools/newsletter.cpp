#include "promotion/newsletter.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "pictures/edit.h"
#include "pictures/photo.h"
#include "promotion/brand.h"
#include "promotion/tools/tools.h"

namespace media_tools {

namespace {

namespace fs = std::filesystem;
using store::Record;

constexpr std::size_t max_sections = 8;
constexpr pictures::Size picture_box{1088, 1088};  // twice the size on the page
constexpr int picture_quality = 85;

std::string button_color(const Call& call, const std::string& project) {
    const Record brand = promotion::load_brand(call.db, project);
    const Json& colors = brand ? base::array(*brand, "colors") : Json::array();
    try {
        const std::string color = colors.at(0);
        pictures::parse_hex_color(color);
        return color;
    } catch (const std::exception&) {
        return "#2a6be0";
    }
}

void add_picture(const Call& call, std::string_view id, const fs::path& target) {
    const Record media = call.media(id, "A newsletter picture was not granted to this run");
    if (!base::text_equals(*media, "type", "image")) throw Failure{"Newsletter pictures must be photos"};
    const fs::path file = call.file_of(*media);
    const pictures::Picture picture = base::or_fail("Cannot read a newsletter picture", [&] {
        return pictures::open_picture(file,
                                      [](pictures::Size photo) { return pictures::fit(photo, picture_box); });
    });
    base::or_fail("Cannot save a newsletter picture",
                  [&] { base::write_file(target, pictures::module().write_jpeg(picture, picture_quality)); });
}

void add_button(promotion::NewsletterSection& section, const Json& entry) {
    const auto link = base::optional_text(entry, "linkUrl");
    const auto label = base::optional_text(entry, "linkLabel");
    if (!link || !label) return;
    if (!link->starts_with("https://") || label->empty())
        throw Failure{"A button needs an https:// address and a label"};
    section.link = *link;
    section.link_label = *label;
}

void write_newsletter(const Call& call, const Json& sections, promotion::Newsletter& newsletter,
                      const fs::path& folder) {
    for (const Json& entry : sections) {
        promotion::NewsletterSection& section = newsletter.sections.emplace_back();
        section.heading = base::text(entry, "heading");
        section.text = base::text(entry, "text");
        if (const auto picture = base::optional_text(entry, "asset")) {
            section.picture = fmt::format("image-{}.jpg", newsletter.sections.size());
            add_picture(call, *picture, folder / section.picture);
        }
        add_button(section, entry);
    }
    base::or_fail("Cannot save the newsletter",
                  [&] { base::write_file(folder / "index.html", promotion::newsletter_html(newsletter)); });
    base::or_fail("Cannot save the newsletter text", [&] {
        base::write_file(folder / "newsletter.txt", promotion::newsletter_text(newsletter));
    });
}

}  // namespace

Json make_newsletter(const Call& call) {
    const std::string project = call.project();
    const Json& sections = base::member(call.arguments, "sections");
    promotion::Newsletter newsletter{.subject = std::string{base::trim(call.text("subject"))},
                                     .intro = std::string{call.text("intro")},
                                     .sections = {},
                                     .footer = std::string{call.text("footer")},
                                     .accent = button_color(call, project)};
    if (!sections.is_array()) throw Failure{"Give the newsletter sections"};
    if (newsletter.subject.empty() || sections.empty() || sections.size() > max_sections)
        throw Failure{"A newsletter needs a subject and 1-8 sections"};

    const fs::path folder = call.profile / "promotion-media" / "newsletters" /
                            ("news-" + base::replace_all(base::new_uuid(), "-", ""));
    base::or_fail("Cannot create the newsletter folder", [&] { base::make_private_folder(folder); });
    try {
        write_newsletter(call, sections, newsletter, folder);
    } catch (...) {
        base::remove_recursively(folder);
        throw;
    }
    return {{"folder", folder.string()},
            {"files", {"index.html", "newsletter.txt"}},
            {"notice",
             "Saved on this computer. Tell the user the folder; they paste the page into their mailing "
             "service. Nothing was sent."}};
}

}  // namespace media_tools
