#include "promotion/networks/requests.h"

namespace networks {

net::Request post_request(const Posting& posting, std::string url) {
    net::Request request = publishing::create_request(std::move(url), "POST");
    request.stop = posting.stop;
    return request;
}

net::Request fields_request(const Posting& posting, std::string url, const net::Fields& fields) {
    net::Request request = post_request(posting, std::move(url));
    set_form_body(fields, request);
    return request;
}

net::Request json_request(const Posting& posting, std::string url, const Json& body) {
    net::Request request = post_request(posting, std::move(url));
    request.headers.emplace_back("Content-Type", "application/json");
    request.body = base::serialize_json(body);
    return request;
}

net::Request form_request(const Posting& posting, std::string url, net::MultipartForm form) {
    net::Request request = post_request(posting, std::move(url));
    std::move(form).apply_to(request);
    return request;
}

void add_media(net::MultipartForm& form, std::string_view name, const MediaItem& item,
               const net::Part& content) {
    form.add_file(name, item.name(), item.type, content);
}

}  // namespace networks
