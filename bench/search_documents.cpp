// Measures the context that a request gets from 300 documents of 200 passages and from 500 notes, and listing
// a folder of 50,000 files for the page. search_documents FOLDER, which is created if missing

#include <fmt/core.h>
#include <fstream>
#include <random>

#include "chat/folder_items.h"
#include "knowledge/documents.h"
#include "measure.h"
#include "memory/document_index.h"
#include "memory/shared_memory.h"
#include "store/records.h"

namespace {

using store::Table;

std::string words(std::mt19937& random, std::size_t characters) {
    std::string text;
    while (text.size() < characters)  // few words are frequent, most are rare
        text += fmt::format("word{} ",
                            static_cast<int>(std::exp(std::uniform_real_distribution{0.0, 10.0}(random))));
    return text;
}

void make(store::Workspace& workspace) {
    std::mt19937 random;
    const auto db = workspace.lock();
    store::Savepoint savepoint{*db, "make"};
    for (int i = 0; i < 300; ++i) {
        std::string text;
        for (int passage = 0; passage < 200; ++passage)
            text += words(random, 1100) + "\n";
        knowledge::save_document(*db, knowledge::make_document(fmt::format("d{}", i), "Document", text), "");
    }
    for (int i = 0; i < 500; ++i)
        store::save_record(
            *db, Table::memory,
            {{"id", fmt::format("n{}", i)},
             {"text", ": asked: " + words(random, 300) + " | answered: " + words(random, 1000)},
             {"generated", true},
             {"kind", "run-digest"},
             {"scope", "shared"}});
    savepoint.release();
}

void list_folder(const std::filesystem::path& folder) {
    if (std::filesystem::create_directories(folder)) {
        for (int i = 0; i < 50'000; ++i)
            std::ofstream{folder / fmt::format("Scan {} of the old archive.txt", i)};
    }
    std::vector<double> times;
    std::size_t bytes = 0;
    for (int i = 0; i < 20; ++i)
        times.push_back(bench::milliseconds([&] {
            std::vector<chat::FolderItem> items = chat::read_folder(folder);
            chat::sort_by_name(items);
            bytes = base::serialize_json({{"items", chat::serialize_items(items)}}).size();
        }));
    bench::print("a folder of 50,000 files", std::move(times));
    std::printf("%44s %zu KB\n", "its answer", bytes / 1000);
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("search_documents FOLDER"), 1;
    const std::filesystem::path folder = arguments[1];
    const bool is_new = std::filesystem::create_directories(folder);
    bench::use_home_in(folder);
    {
        store::Workspace workspace{folder / "workspace.sqlite3"};
        if (is_new) make(workspace);
    }
    store::Workspace workspace{folder / "workspace.sqlite3"};
    const auto ask = [&] {
        const auto db = workspace.lock();
        if (memory::shared_memory(*db, "", "Where are word17, word2400 and word80 in word900?", "").empty())
            std::abort();
    };
    const long before = bench::memory_in_megabytes();
    std::vector<double> steps;
    for (bool more = true; more;)
        steps.push_back(bench::milliseconds([&] { more = memory::read_next_document(workspace); }));
    bench::print("reading a document after the start", steps);
    std::printf("%44s %ld MB\n", "memory for all", bench::memory_in_megabytes() - before);
    bench::print("the first request", bench::milliseconds(ask));
    std::vector<double> times;
    for (int i = 0; i < 100; ++i)
        times.push_back(bench::milliseconds(ask));
    bench::print("a request", std::move(times));
    list_folder(folder / "files");
}
