#pragma once

#include <filesystem>
#include <stop_token>

#include "store/chats/search_work.h"

// The word index of a large workspace lies sealed beside it, so that a start need not make it anew. It is
// made from the tables alone, and knows the seal of every record that it has read. The tables tell what it
// does not know yet and what is gone, whatever has happened to them meanwhile: nothing has to keep the two in
// step.
namespace store {

class Workspace;

std::filesystem::path saved_words(const std::filesystem::path& workspace);

// Before anything is deleted, which must not go on lying there. The next start makes it anew.
void forget_saved_words(Connection& db);

// Reads all of it: false where there is none, and for a damaged one, an older form or another user's.
bool are_words_sound(const std::filesystem::path& saved, const std::stop_token& stop = {});

// Much faster than in short steps beside the person's work. Only one process does it at a time. Fails when
// something is deleted meanwhile.
void save_words(Workspace& workspace, const std::stop_token& stop);

// In place of what the connection's index holds. Its words lead nowhere before they were compared.
void take_up_words(Connection& db, const std::filesystem::path& saved);

struct ComparedWords {
    std::vector<std::uint32_t> entry_of_row{0};  // as in WordRows; 0 for what is gone
    std::vector<std::uint32_t> message_of_row{0};
    std::vector<std::uint32_t> gone;  // entries of texts that have changed or were deleted
    std::deque<IndexPart> missing;
    std::size_t same = 0;
    std::size_t different = 0;
    bool has_gone = false;
};
ComparedWords compare_words(Connection& reader, const std::filesystem::path& saved,
                            const std::stop_token& stop = {});
void note_compared(Connection& db, ComparedWords compared);

}  // namespace store
