#include "store/project_slug.h"

#include <utility>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"

namespace store {

namespace {

bool is_slug(std::string_view text) {
    if (text.empty() || text.size() > 256) return false;
    while (!text.empty()) {
        const char32_t c = base::next_character(text);
        if (c != '-' && !base::is_alphanumeric(c)) return false;
    }
    return true;
}

// Returns a slug of the letters and digits in the project's name, or in its id.
std::string slug_of_name(const Json& project) {
    const std::string_view id = base::text(project, "id");
    const std::string name = base::lower(base::text(project, "name", id));
    std::string slug;
    bool separate = false;
    for (std::string_view rest = name; !rest.empty();) {
        const char32_t c = base::next_character(rest);
        if (!base::is_alphanumeric(c)) {
            separate = !slug.empty();
            continue;
        }
        if (std::exchange(separate, false)) slug += '-';
        base::append_character(slug, c);
    }
    return slug.empty() ? "general" : std::string{base::first_characters(slug, 60)};
}

}  // namespace

std::string new_work_slug(const Json& project, std::string_view id) {
    const std::string suffix = "-" + base::sha256_hex(id).substr(0, 12);
    // A folder's name may have 255 bytes, and other code adds a prefix or suffix.
    constexpr std::size_t max_bytes = 200;
    std::string slug{base::first_bytes(slug_of_name(project), max_bytes - suffix.size())};
    if (slug.ends_with('-')) slug.pop_back();
    return slug + suffix;
}

std::string saved_work_slug(const Json& stored_project) {
    const Json& slug = base::member(stored_project, "workSlug");
    if (!stored_project.is_object() || !stored_project.contains("workSlug"))
        return slug_of_name(stored_project);
    if (!slug.is_string() || !is_slug(slug.get_ref<const std::string&>()))
        throw Failure{"The project's saved work folder identifier is invalid; no fallback was used"};
    return slug.get<std::string>();
}

}  // namespace store
