#pragma once

#include <chrono>

#include "base/json.h"
#include "platform/child.h"
#include "platform/line_reader.h"
#include "platform/output_tail.h"

namespace user_servers {

// Client of the Model Context Protocol for a server that was just started. `timeout` limits the whole
// exchange.
class McpClient {
  public:
    McpClient(platform::Child& server, std::chrono::milliseconds timeout);

    // Initializes the connection and asks for the server's tools. Returns {ok, server, tools}.
    Json list_tools();

  private:
    void send(const Json& message);
    Json wait_for_response(int id, const char* timeout_message);

    platform::Child& server_;
    platform::LineReader output_;
    const std::chrono::steady_clock::time_point deadline_;
};

}  // namespace user_servers
