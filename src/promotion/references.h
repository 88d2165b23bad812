#pragma once

#include <vector>

#include "store/records.h"

// Customer testimonials for a project: {quote, author, source, consent, consentNote, photoAsset}.
namespace promotion {

std::vector<store::Record> project_references(store::Connection& db, std::string_view project);
void delete_reference(store::Connection& db, std::string_view id);
void delete_project_references(store::Connection& db, std::string_view project);

}  // namespace promotion
