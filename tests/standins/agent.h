#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/json.h"
#include "base/text.h"
#include "platform/folders.h"

// Stand-in for an agent program. The file "agent" next to this one describes its scripts.
class AgentStandIn {
  public:
    // Creates the program FOLDER/NAME.
    AgentStandIn(const std::filesystem::path& folder, const std::string& name) : program_(folder / name) {
        std::filesystem::create_directories(folder);
        std::filesystem::create_symlink(platform::executable_path().parent_path() / "standins" / "agent",
                                        program_);
    }
    const std::filesystem::path& program() const { return program_; }
    void set_script(const std::string& script) { base::write_file(program_.string() + ".script", script); }

    // Returns everything that the program was given so far, oldest first.
    std::vector<Json> calls() const {
        std::vector<Json> all;
        const std::filesystem::path file = program_.string() + ".calls";
        if (!std::filesystem::exists(file)) return all;
        const std::string text = base::read_file(file, 64 << 20);
        for (const auto line : base::lines(text)) {
            if (auto call = base::parse_json(line)) all.push_back(std::move(*call));
        }
        return all;
    }

  private:
    std::filesystem::path program_;
};
