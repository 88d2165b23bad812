#include "providers/generated_images.h"

#include <algorithm>
#include <fmt/core.h>

#include "attachments/file_types.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "providers/agent_process.h"
#include "providers/sessions.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_images = 8;
constexpr std::size_t max_image_bytes = 100 << 20;

// Returns the first pictures generated since that time, in their order.
std::vector<fs::path> list_generated(const fs::path& folder, fs::file_time_type since) {
    std::vector<std::pair<fs::file_time_type, fs::path>> generated;
    for (const fs::path& file : base::entries_of(folder)) {
        std::error_code error;
        const auto at = fs::last_write_time(file, error);
        if (!error && at >= since && attachments::is_picture(file)) generated.emplace_back(at, file);
    }
    std::ranges::sort(generated);
    if (generated.size() > max_images) generated.resize(max_images);
    std::vector<fs::path> files;
    for (auto& [at, file] : generated)
        files.push_back(std::move(file));
    return files;
}

// Whether the file is in the folder, also after resolving symlinks. Of a missing file, only the path is
// checked.
bool is_attached(const fs::path& file, const fs::path& folder) {
    std::error_code error;
    if (fs::exists(file, error)) return base::is_inside(file, folder);
    const fs::path inner = file.lexically_relative(folder);
    return !inner.empty() && std::ranges::count(inner, "..") == 0;
}

}  // namespace

Json collect_generated_images(const fs::path& profile, const Json& account, std::string_view session,
                              std::string_view task, fs::file_time_type since) {
    Json images = Json::array();
    if (!is_session_id(session)) return images;
    const fs::path home =
        base::or_fail("Cannot locate the Codex profile", [&] { return agent_home(profile, account); });
    const std::vector<fs::path> generated = list_generated(home / "generated_images" / session, since);
    for (std::size_t i = 0; i < generated.size(); ++i) {
        const fs::path folder = profile / "attachments" / task;
        base::or_fail("Cannot store generated images", [&] { base::make_private_folder(folder); });
        const std::string name =
            fmt::format("generated-{}{}", i, base::ascii_lower(generated[i].extension().string()));
        base::or_fail("Cannot copy a generated image", [&] {
            base::write_file(folder / name, base::read_file(generated[i], max_image_bytes, false));
        });
        images.push_back({{"name", name}, {"path", (folder / name).string()}});
    }
    return images;
}

std::string load_generated_image(const fs::path& profile, const Json& task, std::size_t index) {
    const Json& images = base::array(task, "generatedImages");
    const auto stored = index < images.size() ? base::optional_text(images[index], "path") : std::nullopt;
    if (!stored || !is_attached(*stored, profile / "attachments")) throw Failure{"Image not found"};
    const std::string_view type = attachments::picture_type(*stored);
    if (type.empty()) throw Failure{"Unsupported image"};
    const std::string bytes = base::or_fail("Cannot read the generated image",
                                            [&] { return base::read_file(*stored, max_image_bytes, false); });
    return fmt::format("data:{};base64,{}", type, base::base64(bytes));
}

}  // namespace providers
