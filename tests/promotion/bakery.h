#pragma once

#include "promotion/media_files.h"
#include "promotion/media_jobs.h"
#include "runs/test_profile.h"
#include "store/records.h"

// Profile of a bakery with the project "shop". Its photos and videos are small files with such names.
class Bakery : public TestProfile {
  public:
    Bakery() { save(store::Table::projects, {{"id", "shop"}, {"name", "Shop"}}); }

    void save(store::Table table, const Json& record) { save_record(*lock(), table, record); }
    Json load(store::Table table, std::string_view id) {
        const store::Record record = load_record(*lock(), table, id);
        return record ? *record : Json();
    }
    std::filesystem::path file(const std::string& name, std::string_view bytes = "bread") const {
        const std::filesystem::path path = pictures.path / name;
        base::write_file(path, bytes);
        return path;
    }
    // Imports a file into the library and returns the copy's id.
    std::string copy(const std::string& name, const Json& run = nullptr) {
        return promotion::import_selected_media(profile, "shop", file(name), run)["id"];
    }
    std::size_t files_in_library() const {
        return base::entries_of(promotion::library_folder(folder.path)).size();
    }

    const TestFolder pictures;
};
