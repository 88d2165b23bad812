#pragma once

#include <map>
#include <string>
#include <webkit2/webkit2.h>

#include "app/window/shell.h"

namespace window {

// Transfers long texts as streams, since parsing a message of several megabytes would block the window's
// thread:
// - POST ipc://localhost/call/COMMAND: has the arguments as body, returns the result, or 400 and the error.
// - GET ipc://localhost/answer/N: returns a result for which the page has only received this address.
class LongTexts {
  public:
    explicit LongTexts(Program& program) : program_(program) {}
    void serve(WebKitWebContext* context);

    // Returns the answer or, if it is long, an address from which the page can load it once.
    std::string store_if_long(std::string answer);
    void clear() { answers_.clear(); }  // for a new page, which doesn't need them

  private:
    void handle_request(WebKitURISchemeRequest* request);

    Program& program_;
    std::map<std::string, std::string> answers_;
    unsigned last_id_ = 0;
};

}  // namespace window
