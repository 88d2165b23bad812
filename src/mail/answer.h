#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mail/session.h"

// Parsers for the answers of an IMAP server.
namespace mail {

// One answer: its lines, alternating with the literals whose size the server has announced.
using Answer = std::vector<std::string>;

std::optional<std::size_t> announced_size(std::string_view line);  // of the literal that follows the line

std::optional<Source> read_message(Answer answer);                      // "* 3 FETCH (UID 3 BODY[] …)"
std::optional<Folder> read_folder(Answer answer);                       // "* LIST (\Drafts) "/" "Entwürfe""
void add_found(std::vector<std::uint32_t>& ids, const Answer& answer);  // "* SEARCH 2 84 882"

}  // namespace mail
