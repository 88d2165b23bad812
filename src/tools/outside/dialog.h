#pragma once

#include <chrono>

#include "base/json.h"
#include "platform/child.h"
#include "platform/line_reader.h"
#include "platform/output_tail.h"

namespace outside {

// Client of the Model Context Protocol for a server that was just started. `time` limits the whole exchange.
class Dialog {
  public:
    Dialog(platform::Child& server, std::chrono::milliseconds time);

    // Initializes the connection and asks for the server's tools. Returns {ok, server, tools}.
    Json ask_for_tools();

  private:
    void send(const Json& message);
    Json answer_to(int id, const char* none);

    platform::Child& server_;
    platform::LineReader output_;
    const std::chrono::steady_clock::time_point end_;
};

}  // namespace outside
