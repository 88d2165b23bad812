#pragma once

#include <vector>

#include "store/records.h"

// Customer testimonials for a project: {quote, author, source, consent, consentNote, photoAsset}.
namespace promotion {

std::vector<store::Record> references_of(store::Connection& db, std::string_view project);
void forget_reference(store::Connection& db, std::string_view id);
void forget_references_of(store::Connection& db, std::string_view project);

}  // namespace promotion
