#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/json.h"
#include "platform/child.h"

namespace driver {

// Returns the processes that a process has started, directly or through others.
std::vector<int> processes_below(int process);
std::string process_name(int process);

// A separate display that nobody sees.
class Screen {
  public:
    static bool is_installed();
    Screen();
    platform::Environment environment() const;  // for programs that open windows there
    void close_windows() const;                 // as their close buttons do

  private:
    platform::Child server_;
    std::string display_;
};

// A window with Tavrel's page, controlled through WebKitWebDriver as a user would.
class Page {
  public:
    static bool is_installed();
    Page(const Screen& screen, const std::filesystem::path& program, const std::filesystem::path& folder,
         const platform::Environment& more = {});

    // Runs the body of an async function in the page and returns its result.
    Json run(const std::string& body, const Json& arguments = Json::array());
    void click(const std::string& selector);
    void press(const std::string& button);  // the first one with this name
    void type(const std::string& selector, const std::string& text);
    void wait_for(const std::string& text);  // until the page shows it

    // Closes the window and waits until all its processes have ended.
    void close();

  private:
    // Waits for the element and then performs the action, if there is one.
    void act(const char* by, const std::string& what, const char* action, const Json& how);
    Json ask(const char* method, const std::string& path, const Json& body = nullptr);

    base::Descriptor port_;
    std::string address_;
    platform::Child server_;
};

}  // namespace driver
