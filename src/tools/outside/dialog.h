#pragma once

#include <chrono>

#include "base/json.h"
#include "platform/child.h"
#include "platform/line_reader.h"
#include "platform/output_tail.h"

namespace outside {

// The Model Context Protocol as its client speaks it, with a server that has just been started. All of it has
// to be over in the given time.
class Dialog {
  public:
    Dialog(platform::Child& server, std::chrono::milliseconds time);

    // Greets the server and asks for its tools: {ok, server, tools}.
    Json ask_for_tools();

  private:
    void send(const Json& message);
    Json answer_to(int id, const char* none);

    platform::Child& server_;
    platform::LineReader output_;
    const std::chrono::steady_clock::time_point end_;
};

}  // namespace outside
