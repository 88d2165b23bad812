#pragma once

#include <map>
#include <string>
#include <webkit2/webkit2.h>

#include "app/window/shell.h"

namespace window {

// A message of some megabytes would stop the window's thread while it is taken apart. Long texts go as
// streams:
//   POST ipc://localhost/call/COMMAND with the arguments as body, answered with the result, or with status
//   400 and the sentence of the failure; GET ipc://localhost/answer/N for a result that a message's answer
//   names in place of itself.
class LongTexts {
  public:
    explicit LongTexts(Program& program) : program_(program) {}
    void serve(WebKitWebContext* context);

    // The answer itself or, when it is long, the address from which the page takes it, once.
    std::string keep(std::string answer);
    void forget() { answers_.clear(); }  // the page that wanted them is gone

  private:
    void answer(WebKitURISchemeRequest* request);

    Program& program_;
    std::map<std::string, std::string> answers_;
    unsigned last_ = 0;
};

}  // namespace window
