#pragma once

#include <vector>

#include "store/records.h"

// What customers have said of a project's work: {quote, author, source, consent, consentNote, photoAsset}.
namespace promotion {

std::vector<store::Record> references_of(store::Connection& db, std::string_view project);
void forget_reference(store::Connection& db, std::string_view id);
void forget_references_of(store::Connection& db, std::string_view project);

}  // namespace promotion
