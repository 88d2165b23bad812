#pragma once

#include <string>
#include <string_view>

#include "store/imports/imports.h"

namespace imports {

inline constexpr std::string_view tavrel_source = "tavrel";

// Returns the provider whose account holds conversations from this source: OpenAI for Codex, Anthropic for
// Claude Code.
std::string_view account_provider(std::string_view source);

// Converts a conversation of any supported export: ChatGPT's tree, Claude's list, the plain list made from
// sessions and Gemini activity, or Tavrel's own format. Fails with a message if it can't be read. The same
// record always gets the same ids.
store::ImportedConversation read_chat_record(std::string_view provider, std::string_view account,
                                             Json record);

// Ids by which messages and files of a conversation are found again later.
std::string conversation_id(std::string_view provider, std::string_view account, std::string_view source);
std::string message_id(std::string_view conversation, std::string_view source);

std::string text_of(const Json& content);

}  // namespace imports
