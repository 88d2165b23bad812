#include "promotion/networks/requests.h"

namespace networks {

net::Request request_for(const Posting& posting, std::string url) {
    net::Request request = publishing::request_to(std::move(url), "POST");
    request.stop = posting.stop;
    return request;
}

net::Request with_fields(const Posting& posting, std::string url, const net::Fields& fields) {
    net::Request request = request_for(posting, std::move(url));
    give_fields(fields, request);
    return request;
}

net::Request with_json(const Posting& posting, std::string url, const Json& body) {
    net::Request request = request_for(posting, std::move(url));
    request.headers.emplace_back("Content-Type", "application/json");
    request.body = base::write_json(body);
    return request;
}

net::Request with_form(const Posting& posting, std::string url, net::Form form) {
    net::Request request = request_for(posting, std::move(url));
    std::move(form).give_to(request);
    return request;
}

void add_media(net::Form& form, std::string_view name, const MediaItem& item, const net::Part& content) {
    form.add_file(name, item.name(), item.type, content);
}

}  // namespace networks
