#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "store/connection.h"

// What the texts of a task say. Nothing here fails or reads anything but its arguments.
namespace runs {

// How the prompt begins of a run that goes on where another stopped, and what it says of that.
namespace continuation {
inline constexpr std::string_view beginning = "[Continuation ";
inline constexpr std::string_view request = "\n\nOriginal request:\n";
inline constexpr std::string_view report = "\n\nWhat the previous run reported:\n";
}  // namespace continuation

// The request as the person wrote it, also when the prompt is a continuation of earlier work.
std::string original_request(const Json& task);

// Above what agents write to each other stands who wrote it. Here it is left out.
std::string request_alone(const Json& task);

// What the app has put behind the words of the message: the news of a schedule, the result of the step
// before. Whoever goes on needs it, too, since no message tells it.
std::string given_with(const Json& task);

// The text that tells the language of the answer: `languageText` where others wrote the request for the
// person.
std::string language_text(const Json& task);

// English names such as "Czech"; nothing when it cannot be told.
std::optional<std::string_view> interface_language_name(const Json& task);  // of the code in `language`
std::optional<std::string_view> detect_language(const Json& task);          // of the words of the request
std::string_view language_code(
    const Json& task LIFETIME_BOUND);  // the first of the two that tells one, or "en"

// Whether the run needs the browser from its first step on.
bool needs_browser(const Json& task);

// What the agent asked for at the end of a completed run.
struct FollowUp {
    enum Kind { tools, go_on, browser, plugin } kind;
    std::string name;  // of the plugin
};
std::optional<FollowUp> read_follow_up(const Json& task);  // where the run itself may be followed
std::optional<FollowUp> read_wish(const Json& task);       // whatever it is for
bool only_asks_for_tools(const Json& task);                // so nothing is done yet: the next run does it

// An agent that says at the end what came out of its work is shown with that alone, unless it is only a short
// closing word.
struct Answer {
    std::string_view text;
    std::string_view notes;  // what the agent said while it worked
};
Answer split_answer(const Json& task);

// An answer may come in several parts, each from a run of its own. Gives this run's behind those before it.
using FindTask = std::function<store::Record(std::string_view id)>;
std::string behind_earlier_parts(const Json& task, std::string_view part, const FindTask& find);

// Some answers are data for the page that shows them: what they say in short. Others as they are.
std::string spoken(std::string_view answer);

// An answer without the marks that are meant for the program: follow-ups, file citations, posts to publish.
std::string without_marks(std::string_view answer);
// Only without its follow-ups, for agents that go on with what was written.
std::string without_wishes(std::string_view answer);

// An answer in words alone, for lines that format nothing.
std::string read_aloud(std::string_view answer);

}  // namespace runs
