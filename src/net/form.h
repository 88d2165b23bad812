#pragma once

#include <optional>

#include "net/http.h"

namespace net {

// Names and values as queries and plain forms have them: "a=1&b=two%20words".
using Fields = std::vector<std::pair<std::string, std::string>>;
std::string write_fields(const Fields& fields);
Fields read_fields(std::string_view text);                 // decoded, in their order
void give_fields(const Fields& fields, Request& request);  // as its body

std::string base64_for_addresses(std::string_view bytes);  // with "-" and "_", and without "=" at the end
std::optional<std::string> read_base64_for_addresses(std::string_view text);

// A form with files, as browsers send it (multipart/form-data).
class Form {
  public:
    Form();
    void add(std::string_view name, std::string_view value);
    void add_file(std::string_view name, std::string_view file_name, std::string_view type, Part content);
    void give_to(Request& request) &&;  // sets its parts and their type

  private:
    void begin(std::string_view name, std::string_view more);

    std::string boundary_;
    std::vector<Part> parts_;
};

}  // namespace net
