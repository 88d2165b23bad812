#pragma once

#include <string>
#include <string_view>

#include "store/imports/imports.h"

namespace imports {

inline constexpr std::string_view own_exports = "tavrel";

// Whose account holds what comes from there: sessions of Codex are in one of OpenAI's.
std::string_view account_provider(std::string_view source);

// One conversation of an export, whoever wrote it: ChatGPT's tree, Claude's list, the plain list that
// sessions and Gemini's activity are made into, or Tavrel's own. Fails with the sentence that says why it
// can't be read. The same record gives the same ids again.
store::ImportedConversation read_chat_record(std::string_view provider, std::string_view account,
                                             Json record);

// The ids that messages and files of a conversation are found by later.
std::string conversation_id(std::string_view provider, std::string_view account, std::string_view source);
std::string message_id(std::string_view conversation, std::string_view source);

std::string text_of(const Json& content);

}  // namespace imports
