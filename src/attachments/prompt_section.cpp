#include "attachments/prompt_section.h"

#include <algorithm>
#include <optional>

#include "attachments/file_types.h"
#include "attachments/text.h"
#include "attachments_texts.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"

namespace attachments {

namespace {

constexpr std::size_t max_names = 20;
constexpr std::size_t max_characters = 15'000;  // of all included texts

bool is_data(std::string_view extension) {
    return extension == "json" || extension == "csv" || extension == "tsv" || is_spreadsheet(extension);
}

bool is_document(std::string_view extension) {
    return extension == "pdf" || extension == "docx" || is_spreadsheet(extension);
}

// Returns the file's text. nullopt if it can't be read, is blank or has more than `max_length` characters.
std::optional<std::string> short_text(const std::filesystem::path& path, const std::string& extension,
                                      std::size_t max_length, std::string_view language) {
    try {
        // Web pages are included with their markup.
        const bool is_page = extension == "htm" || extension == "html";
        const std::string text = is_page ? decode_text(base::read_file(path, 4 * max_length), language)
                                         : extract_text(path, max_length, {}, language);
        if (base::trim(text).empty() || base::count_characters(text) > max_length) return std::nullopt;
        return text;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

struct Section {
    std::string blocks;                 // included texts
    std::vector<std::string> commands;  // paths of files that the agent reads with commands
    std::size_t characters = 0;
    bool needs_tools = false;
    bool has_documents = false;
    bool has_pictures = false;
};

void add(Section& section, const std::filesystem::path& folder, const std::filesystem::path& file,
         bool has_commands, std::string_view language) {
    const std::string extension = extension_of(file);
    const bool shows_picture = is_picture(file);
    section.has_pictures |= shows_picture;
    if (!shows_picture && !(has_commands && is_data(extension))) {
        const auto text = short_text(folder / file, extension, max_characters - section.characters, language);
        if (text) {
            section.blocks += "\n--- " + file.string() + " ---\n";
            section.blocks += base::trim_end(*text);
            section.characters += base::count_characters(*text);
            return;
        }
    }
    section.needs_tools = true;
    if (shows_picture) return;
    if (is_document(extension) && !(has_commands && is_data(extension)))
        section.has_documents = true;
    else
        section.commands.push_back(folder / file);
}

std::string_view reading_note(const Section& section) {
    if (section.has_pictures && section.has_documents)
        return " Read PDF, Word and spreadsheet files and look at pictures with read_attachment.";
    if (section.has_pictures) return " Look at pictures with read_attachment.";
    if (section.has_documents)
        return " Read PDF, Word and spreadsheet files with read_attachment (it gives their text).";
    return "";
}

std::string instructions(const Section& section, bool has_commands) {
    if (has_commands && !section.commands.empty()) {
        std::string text{section.blocks.empty() ? "" : texts::others_by_command};
        text += "These files are here, as copies for this chat: " + base::join(section.commands, ", ");
        text += texts::work_by_command;
        text += reading_note(section);
        return text + " Never say you cannot see them.";
    }
    if (section.blocks.empty()) return std::string{texts::none_below};
    return std::string{section.needs_tools ? texts::some_below : texts::all_below};
}

}  // namespace

std::string prompt_section(const std::filesystem::path& folder, std::vector<ListedFile> files,
                           std::string_view header, std::string_view extra, bool has_commands,
                           std::string_view language) {
    if (files.empty()) return "";
    Section section;
    section.needs_tools = files.size() > max_names;
    if (files.size() > max_names) files.resize(max_names);
    const bool has_more = section.needs_tools;
    std::vector<std::string> names;
    for (const ListedFile& file : files)
        names.push_back(file.path);
    std::ranges::sort(names);
    std::ranges::sort(files, {}, &ListedFile::path);
    for (const ListedFile& file : files)
        add(section, folder, file.path, has_commands, language);
    std::string text = "\n" + std::string{header} + ": " + base::join(names, ", ");
    text += has_more ? " and more. " : ". ";
    text += instructions(section, has_commands);
    text += texts::rules;
    text += extra;
    return text + section.blocks;
}

}  // namespace attachments
