#pragma once

#include "base/guarded.h"
#include "browser/devtools.h"

namespace browser {

// What pages wait for and no picture shows: their dialogs, names and passwords, files. An agent's tool is
// told of dialogs and files, too; whoever answers first counts.
class Questions {
  public:
    // What the person does meanwhile.
    struct Person {
        bool sees_page = false;
        bool just_acted = false;  // in the page
    };

    // Whether the message changed what is asked.
    bool take(DevTools& devtools, const Json& message, const Person& person);
    bool forget(const std::string& session);  // its page is gone

    // The person goes elsewhere, without an answer for a page that waits for one: then nobody is asked what
    // else it wants to say, as some never stop. Gives whether it did.
    bool leave(const std::string& session);

    // {id, kind, …} of the first; null when there is none. Kinds: "alert", "confirm", "prompt",
    // "beforeunload" with `message`, "signin" with `site`, "files" with `several`, "crash": the page loads
    // anew with any answer.
    Json first() const;

    struct Question {
        std::int64_t id;
        std::string session;
        Json shown;
        Json asked;  // as the browser did
    };
    std::optional<Question> take_out(std::int64_t id);

  private:
    void add(const Json& message, Json shown);
    bool is_left(const std::string& session) const;
    void stay(const std::string& session);

    mutable std::mutex mutex_;
    std::vector<Question> all_ GUARDED_BY(mutex_);
    std::int64_t last_ GUARDED_BY(mutex_) = 0;
    std::map<std::string, std::chrono::steady_clock::time_point> left_ GUARDED_BY(mutex_);  // by session
};

// {accept}, and with it `text`, `name` and `password`, or `files`.
void answer(DevTools& devtools, const Questions::Question& question, const Json& answer);

}  // namespace browser
