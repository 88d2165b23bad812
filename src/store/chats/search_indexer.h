#pragma once

#include "base/background.h"
#include "store/chats/search.h"
#include "store/workspace.h"

namespace store {

// Fills the search index after a start, an import or a restore, on a thread of its own: with what was saved
// of it (saved_words.h), then with what that lacks. Records are read and opened beside the workspace's lock,
// which is held for a few milliseconds at a time.
class SearchIndexer {
  public:
    explicit SearchIndexer(Workspace& workspace);  // its end waits for one such step
    SearchIndexer(const SearchIndexer&) = delete;

  private:
    void work(const std::stop_token& stop);
    bool index_next(const std::stop_token& stop, Connection& reader);  // false when nothing is left
    void begin(const std::stop_token& stop, Connection& reader);
    bool take_up(const std::filesystem::path& saved, const std::stop_token& stop, Connection& reader);
    bool save(const std::stop_token& stop);
    void note_stop();

    Workspace& workspace_;
    bool is_outdated_ = false;  // what was saved: it is made anew once all words can be found
    base::Background background_;
};

}  // namespace store
