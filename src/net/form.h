#pragma once

#include "net/http.h"

namespace net {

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
