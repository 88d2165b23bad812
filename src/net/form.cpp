#include "net/form.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/ids.h"
#include "base/text.h"
#include "net/url.h"

namespace net {

namespace {

std::string quoted(std::string_view name) {
    std::string text{name};
    for (const auto& [from, to] : {std::pair{"\"", "%22"}, {"\r", "%0D"}, {"\n", "%0A"}})
        text = base::replace_all(text, from, to);
    return '"' + text + '"';
}

}  // namespace

std::string encode_fields(const Fields& fields) {
    std::string text;
    for (const auto& [name, value] : fields)
        text += (text.empty() ? "" : "&") + percent_encode(name) + '=' + percent_encode(value);
    return text;
}

Fields decode_fields(std::string_view text) {
    Fields fields;
    for (const std::string_view pair : base::split(text, '&')) {
        const std::size_t equals = std::min(pair.find('='), pair.size());
        const std::string_view value = pair.substr(std::min(equals + 1, pair.size()));
        fields.emplace_back(percent_decode(pair.substr(0, equals)),
                            percent_decode(base::replace_all(std::string{value}, "+", " ")));
    }
    return fields;
}

void set_form_body(const Fields& fields, Request& request) {
    request.body = encode_fields(fields);
    request.headers.emplace_back("Content-Type", "application/x-www-form-urlencoded");
}

std::string base64url(std::string_view bytes) {
    std::string text = base::base64(bytes);
    std::ranges::replace(text, '+', '-');
    std::ranges::replace(text, '/', '_');
    text.resize(std::min(text.find('='), text.size()));
    return text;
}

std::optional<std::string> decode_base64url(std::string_view text) {
    if (text.find_first_of("+/") != std::string_view::npos) return std::nullopt;
    std::string base64{text.substr(0, text.find_last_not_of('=') + 1)};
    std::ranges::replace(base64, '-', '+');
    std::ranges::replace(base64, '_', '/');
    base64.resize((base64.size() + 3) / 4 * 4, '=');
    return base::decode_base64(base64);
}

MultipartForm::MultipartForm() : boundary_("tavrel-" + base::hex(base::random_bytes(16))) {}

void MultipartForm::begin_part(std::string_view name, std::string_view parameters) {
    parts_.push_back({fmt::format("--{}\r\nContent-Disposition: form-data; name={}{}\r\n\r\n", boundary_,
                                  quoted(name), parameters)});
}

void MultipartForm::add(std::string_view name, std::string_view value) {
    begin_part(name, {});
    parts_.push_back({fmt::format("{}\r\n", value)});
}

void MultipartForm::add_file(std::string_view name, std::string_view file_name, std::string_view type,
                             Part content) {
    begin_part(name, fmt::format("; filename={}\r\nContent-Type: {}", quoted(file_name), type));
    parts_.push_back(std::move(content));
    parts_.push_back({"\r\n"});
}

void MultipartForm::apply_to(Request& request) && {
    parts_.push_back({fmt::format("--{}--\r\n", boundary_)});
    request.parts = std::move(parts_);
    request.headers.emplace_back("Content-Type", "multipart/form-data; boundary=" + boundary_);
}

}  // namespace net
