#pragma once

#include <optional>

#include "net/http.h"

namespace net {

// Names and values of a query or a URL-encoded form: "a=1&b=two%20words".
using Fields = std::vector<std::pair<std::string, std::string>>;
std::string write_fields(const Fields& fields);
Fields read_fields(std::string_view text);                 // decoded, in their original order
void give_fields(const Fields& fields, Request& request);  // sets the request's body

std::string base64_for_addresses(std::string_view bytes);  // with "-" and "_", and without padding
std::optional<std::string> read_base64_for_addresses(std::string_view text);

// A form with files, as browsers send it (multipart/form-data).
class Form {
  public:
    Form();
    void add(std::string_view name, std::string_view value);
    void add_file(std::string_view name, std::string_view file_name, std::string_view type, Part content);
    void give_to(Request& request) &&;  // sets the request's parts and Content-Type

  private:
    void begin(std::string_view name, std::string_view more);

    std::string boundary_;
    std::vector<Part> parts_;
};

}  // namespace net
