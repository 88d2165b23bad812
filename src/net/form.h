#pragma once

#include <optional>

#include "net/http.h"

namespace net {

// Names and values of a query or a URL-encoded form: "a=1&b=two%20words".
using Fields = std::vector<std::pair<std::string, std::string>>;
std::string encode_fields(const Fields& fields);
Fields decode_fields(std::string_view text);                 // decoded, in their original order
void set_form_body(const Fields& fields, Request& request);  // sets the request's body

std::string base64url(std::string_view bytes);  // with "-" and "_", and without padding
std::optional<std::string> decode_base64url(std::string_view text);

// A form with files, as browsers send it (multipart/form-data).
class MultipartForm {
  public:
    MultipartForm();
    void add(std::string_view name, std::string_view value);
    void add_file(std::string_view name, std::string_view file_name, std::string_view type, Part content);
    void apply_to(Request& request) &&;  // sets the request's parts and Content-Type

  private:
    void begin_part(std::string_view name, std::string_view parameters);

    std::string boundary_;
    std::vector<Part> parts_;
};

}  // namespace net
