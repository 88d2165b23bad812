#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mail/session.h"

// Parsers for the answers of an IMAP server.
namespace mail {

// One answer: its lines, alternating with the literals whose size the server has announced.
using Response = std::vector<std::string>;

std::optional<std::size_t> literal_size(std::string_view line);  // of the literal that follows the line

std::optional<RawMessage> parse_message(Response response);  // "* 3 FETCH (UID 3 BODY[] …)"
std::optional<Folder> parse_folder(Response response);       // "* LIST (\Drafts) "/" "Entwürfe""
void add_search_results(std::vector<std::uint32_t>& ids, const Response& response);  // "* SEARCH 2 84 882"

}  // namespace mail
