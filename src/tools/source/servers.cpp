#include "tools/source/servers.h"

#include "base/failure.h"
#include "base/text.h"
#include "tools/server.h"
#include "tools/source/copy_project.h"
#include "tools/source/tools.h"

namespace source {

namespace {

using tools::describe;
using tools::Tool;

constexpr const char* unavailable = "The work folder is unavailable";

Json text(const char* description = nullptr) {
    Json schema = {{"type", "string"}};
    if (description) schema["description"] = description;
    return schema;
}

Json offset() {
    return {{"type", "integer"}, {"minimum", 0}};
}

}  // namespace

void serve_projects(const SharedFolders& shared) {
    const auto with = [&](auto tool) {
        return [&shared, tool](const Json& arguments) { return tool(shared, arguments); };
    };
    const Json project = text("Folder name from list_projects");
    const std::vector<Tool> tools = {
        {.descriptor = describe(
             "list_projects",
             "List the user's project folders opened to agents, with file counts, the newest change and "
             "README start. Use it to find which folder holds the current version of a product.",
             Json::object(), {}),
         .run = [&](const Json&) { return list_projects(shared); }},
        {.descriptor = describe(
             "list_files",
             "List files of a project folder (or a subfolder) with size and last change. Dependency and "
             "build folders are left out.",
             {{"project", project}, {"path", text("Subfolder inside the project, optional")}}, {"project"}),
         .run = with(list_files),
         .is_long = true},
        {.descriptor =
             describe("read_file", "Read a text file of a project folder.",
                      {{"project", project}, {"path", text()}, {"offset", offset()}}, {"project", "path"}),
         .run = with(read_file),
         .is_long = true},
        {.descriptor = describe("search_files",
                                "Find files of a project folder whose name or content contains the text.",
                                {{"project", project}, {"query", text()}}, {"project", "query"}),
         .run = with(search_files)},
        {.descriptor = describe(
             "copy_project",
             "Copy a project folder into your own work folder to continue the work there. The original "
             "is never changed. Files already in your work folder are kept; dependency and build "
             "folders are not copied.",
             {{"project", project}}, {"project"}, false),
         .run = with(copy_project),
         .is_listed = !shared.copy_target.empty()},
    };
    tools::serve(tools::projects_server, tools);
}

void serve_work_folder(const std::filesystem::path& folder, const std::filesystem::path& original,
                       const std::filesystem::path& claude_home) {
    const auto resolve = [&] { return std::filesystem::canonical(folder); };
    const std::filesystem::path resolved = base::or_fail(unavailable, resolve);
    const std::string name = resolved.filename().string();
    if (name.empty() || !base::is_utf8(name) || name.find('|') != std::string::npos)
        throw Failure{unavailable};
    SharedFolders shared{resolved.parent_path(), name};
    shared.original = original;
    shared.claude_home = claude_home;

    const auto with = [&](auto tool) {
        return [&shared, &name, tool](const Json& arguments) {
            Json own = arguments.is_object() ? arguments : Json::object();
            own["project"] = name;
            return tool(shared, own);
        };
    };
    const std::vector<Tool> tools = {
        {.descriptor =
             describe("list_files",
                      "List the files of your work folder (or a subfolder of it) with size and last change.",
                      {{"path", text("Subfolder, optional")}}, {}),
         .run = with(list_files),
         .is_long = true},
        {.descriptor = describe(
             "read_file", "Read a text file of your work folder. Change files with your own editing tool.",
             {{"path", text()}, {"offset", offset()}}, {"path"}),
         .run = with(read_file),
         .is_long = true},
        {.descriptor = describe("search_files",
                                "Find files of your work folder whose name or content contains the text.",
                                {{"query", text()}}, {"query"}),
         .run = with(search_files)},
    };
    tools::serve(tools::work_folder_server, tools);
}

}  // namespace source
