#include "chat/open_files.h"

#include <algorithm>
#include <fstream>

#include "base/displayed_path.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"

namespace chat {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view program_extensions[] = {
    ".exe", ".com",  ".bat",     ".cmd",        ".ps1",        ".psm1",    ".vbs",      ".vbe",  ".js",
    ".jse", ".wsf",  ".wsh",     ".msi",        ".msp",        ".scr",     ".pif",      ".lnk",  ".url",
    ".reg", ".hta",  ".cpl",     ".jar",        ".app",        ".command", ".sh",       ".pkg",  ".dmg",
    ".run", ".scpt", ".scptd",   ".workflow",   ".action",     ".desktop", ".appimage", ".jnlp", ".deb",
    ".rpm", ".snap", ".flatpak", ".flatpakref", ".flatpakrepo"};
// File types that a chat may open, while the list of files only shows them in their folder: scripts that
// agents write for the user to read, and programs that this system can't start.
constexpr std::string_view further_extensions[] = {
    ".psd1", ".msix", ".appx", ".application", ".appref-ms",   ".gadget", ".msc",    ".scf",
    ".inf",  ".chm",  ".py",   ".pyw",         ".rb",          ".pl",     ".zsh",    ".bash",
    ".csh",  ".fish", ".tool", ".terminal",    ".applescript", ".mpkg",   ".webloc", ".inetloc"};
constexpr std::string_view bundle_extensions[] = {".app", ".pkg", ".scptd", ".action", ".workflow"};

// Compares the name instead of its extension, because a file may be called just ".desktop".
template <std::size_t count>
bool ends_with_any(const fs::path& path, const std::string_view (&extensions)[count]) {
    const std::string name = base::ascii_lower(path.filename().string());
    return std::ranges::any_of(extensions,
                               [&](std::string_view extension) { return name.ends_with(extension); });
}

// Whether the desktop may start the file, whatever its name. Windows programs don't need execute permission.
bool is_executable(const fs::path& file) {
    constexpr auto by_anyone = fs::perms::owner_exec | fs::perms::group_exec | fs::perms::others_exec;
    const bool has_permission = (fs::status(file).permissions() & by_anyone) != fs::perms::none;
    std::string start(64, ' ');
    std::ifstream bytes{file, std::ios::binary};
    if (!bytes) return has_permission;
    bytes.read(start.data(), static_cast<std::streamsize>(start.size()));
    const bool is_text = start.find('\0') == std::string::npos;
    return (start.starts_with("MZ") && !is_text) ||
           (has_permission && (start.starts_with("#!") || start.starts_with("\x7f"
                                                                            "ELF")));
}

fs::path resolve_existing(const std::string& path) {
    return base::or_fail("The file no longer exists", [&] { return base::find_displayed_path(path); });
}

void reveal(platform::Desktop& desktop, const fs::path& item) {
    if (!desktop.reveal(item)) throw Failure{"Cannot open Explorer"};
}

}  // namespace

bool may_start_program(const fs::path& file) {
    return ends_with_any(file, program_extensions) || ends_with_any(file, further_extensions) ||
           (fs::is_regular_file(file) && is_executable(file));
}

void open_local(platform::Desktop& desktop, const std::string& path, bool containing_folder) {
    fs::path target = resolve_existing(path);
    std::error_code error;
    if (containing_folder && !fs::is_directory(target, error)) target = target.parent_path();
    const bool is_folder = fs::is_directory(target, error);
    if (!is_folder && !fs::is_regular_file(target, error)) throw Failure{"The file could not be opened"};
    if (is_folder ? ends_with_any(target, bundle_extensions)
                  : ends_with_any(target, program_extensions) || is_executable(target))
        throw Failure{"Programs and scripts are not started from the chat; use Show in Explorer"};
    if (!desktop.open(target.string())) throw Failure{"The file could not be opened"};
}

void reveal_file(platform::Desktop& desktop, const std::string& path) {
    reveal(desktop, resolve_existing(path));
}

void reveal_attachment(platform::Desktop& desktop, const fs::path& profile_folder, const std::string& path) {
    const fs::path item = resolve_existing(path);
    const fs::path attachments = resolve_existing((profile_folder / "attachments").string());
    if (!base::is_inside(item, attachments)) throw Failure{"Only stored attachments can be shown"};
    reveal(desktop, item);
}

}  // namespace chat
