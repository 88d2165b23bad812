#pragma once

#include "base/guarded.h"
#include "browser/devtools.h"

namespace browser {

// Questions of pages that the picture can't show: dialogs, sign-ins and file choosers. An agent's tool is
// notified of dialogs and files, too; the first answer counts.
class Questions {
  public:
    // The user's activity when a page asks something.
    struct UserActivity {
        bool sees_page = false;
        bool just_acted = false;  // in the page
    };

    // Handles a message of the browser. Returns whether the pending questions have changed.
    bool handle_message(DevTools& devtools, const Json& message, const UserActivity& user);
    bool remove_for_page(const std::string& session);  // when the page is closed or replaced

    // Call when the user leaves a page. If one of its dialogs is unanswered, dismisses further ones for a
    // while, since some pages never stop asking, and returns true.
    bool suppress_dialogs(const std::string& session);

    // Returns the first question as {id, kind, …}, null if there is none. Kinds: "alert", "confirm", "prompt"
    // and "beforeunload" with `message`, "signin" with `site`, "files" with `several`, and "crash", after
    // which any answer reloads the page.
    Json first() const;

    struct Question {
        std::int64_t id;
        std::string session;
        Json shown;
        Json params;  // parameters of the browser's message
    };
    std::optional<Question> extract(std::int64_t id);

  private:
    void add(const Json& message, Json shown);
    bool are_dialogs_suppressed(const std::string& session) const;
    void allow_dialogs(const std::string& session);

    mutable std::mutex mutex_;
    std::vector<Question> all_ GUARDED_BY(mutex_);
    std::int64_t last_ GUARDED_BY(mutex_) = 0;
    // By session.
    std::map<std::string, std::chrono::steady_clock::time_point> suppressed_since_ GUARDED_BY(mutex_);
};

// Sends the user's answer: {accept}, and with it `text`, `name` and `password`, or `files`.
void answer(DevTools& devtools, const Questions::Question& question, const Json& answer);

}  // namespace browser
