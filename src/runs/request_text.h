#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "store/connection.h"

// Functions that interpret the texts of a task. They read nothing but their arguments and never throw.
namespace runs {

// Fixed parts of the prompt with which a run continues another one.
namespace continuation {
inline constexpr std::string_view prefix = "[Continuation ";
inline constexpr std::string_view request_heading = "\n\nOriginal request:\n";
inline constexpr std::string_view report_heading = "\n\nWhat the previous run reported:\n";
}  // namespace continuation

// Returns the request as the user wrote it, even if the prompt continues earlier work.
std::string original_request(const Json& task);

// Like original_request(), but without the first line of messages between agents, which names the sender.
std::string request_without_sender(const Json& task);

// Returns what the app has added to the message, such as the news for a schedule or the result of the
// previous step. Runs that continue the work need it as well, since no message contains it.
std::string received_context(const Json& task);

// Returns the text that determines the language of the answer: `languageText` if others wrote the request for
// the user, otherwise the request.
std::string language_text(const Json& task);

// Return an English name such as "Czech", nullopt if the language is unknown.
std::optional<std::string_view> interface_language_name(const Json& task);  // for the code in `language`
std::optional<std::string_view> detect_language(const Json& task);          // from the words of the request
// Returns the code of the detected language, otherwise that of the interface, otherwise "en".
std::string_view language_code(const Json& task LIFETIME_BOUND);

// Whether the run needs the browser from its first step on.
bool needs_browser(const Json& task);

// Continuation that an agent requests at the end of a completed run.
struct Continuation {
    enum Kind { tools, next_part, browser, plugin } kind;
    std::string name;  // of the plugin
};
std::optional<Continuation> read_continuation(const Json& task);  // nullopt if the run may not be continued
std::optional<Continuation> read_any_continuation(const Json& task);  // regardless of that
bool only_asks_for_tools(const Json& task);  // nothing is done yet; the next run does the work

// An answer as shown in the chat. If the agent sums up its results at the end, only that text is shown,
// unless it is just a short closing remark.
struct Answer {
    std::string_view text;
    std::string_view notes;  // what the agent said while it worked
};
Answer split_answer(const Json& task);

// Returns `part` after the earlier parts of the same answer, each of which comes from a run of its own.
using FindTask = std::function<store::Record(std::string_view id)>;
std::string prepend_earlier_parts(const Json& task, std::string_view part, const FindTask& find);

// Returns the short text in an answer that consists of data for a page. Other answers are returned unchanged.
std::string readable_text(std::string_view answer);

// Removes the markers from an answer that are meant for the program: continuation requests, file citations,
// posts to publish.
std::string remove_markers(std::string_view answer);
// Like remove_markers(), but keeps citations and posts. For agents that continue with the text.
std::string remove_continuation_markers(std::string_view answer);

// Returns an answer as plain text, for places without formatting.
std::string to_plain_text(std::string_view answer);

}  // namespace runs
