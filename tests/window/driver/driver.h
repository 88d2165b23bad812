#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/json.h"
#include "platform/child.h"

namespace driver {

// The programs that a program started, with those that they started.
std::vector<int> processes_below(int process);
std::string process_name(int process);

// A display of its own that nobody sees.
class Screen {
  public:
    static bool is_installed();
    Screen();
    platform::Environment environment() const;  // for programs that show something there
    void close_windows() const;                 // as somebody who presses their close buttons

  private:
    platform::Child server_;
    std::string display_;
};

// A window of Tavrel's own page, driven through WebKitWebDriver as a person would drive it.
class Page {
  public:
    static bool is_installed();
    Page(const Screen& screen, const std::filesystem::path& program, const std::filesystem::path& folder,
         const platform::Environment& more = {});

    // The body of an async function in the page; its result.
    Json run(const std::string& body, const Json& arguments = Json::array());
    void click(const std::string& selector);
    void press(const std::string& button);  // the first one of that name
    void type(const std::string& selector, const std::string& text);
    void wait_for(const std::string& text);  // until the page shows it

    // Closes the window and waits until all its processes have ended.
    void close();

  private:
    // Waits for the element and does something with it, unless `action` is null.
    void act(const char* by, const std::string& what, const char* action, const Json& how);
    Json ask(const char* method, const std::string& path, const Json& body = nullptr);

    base::Descriptor port_;
    std::string address_;
    platform::Child server_;
};

}  // namespace driver
