#include "net/http.h"

#include <algorithm>
#include <arpa/inet.h>
#include <exception>
#include <mutex>
#include <optional>
#include <set>
#include <sys/socket.h>
#include <unistd.h>

#include "base/guarded.h"
#include "base/text.h"
#include "net/curl.h"
#include "net/hosts.h"
#include "net/url.h"
#include "platform/login_shell.h"

namespace net {

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

const char* message_for(HttpFailure::Reason reason) {
    switch (reason) {
        case HttpFailure::invalid_url:
            return "This is not a web address";
        case HttpFailure::private_address:
            return "This address belongs to a private network";
        case HttpFailure::unknown_host:
            return "This address cannot be found";
        case HttpFailure::unreachable:
        case HttpFailure::no_response:
            return "The service cannot be reached";
        case HttpFailure::untrusted:
            return "The service could not prove its identity";
        case HttpFailure::timed_out:
            return "The service did not answer in time";
        case HttpFailure::too_large:
            return "The answer of the service is too large";
        case HttpFailure::stopped:
            return "The request was stopped";
        case HttpFailure::invalid_response:
            break;
    }
    return "Invalid answer from the service";
}

// A curl handle with its open connections. They are reused only for the same purpose, so that a request for
// public hosts only never uses a connection that was made without that check.
struct Connection {
    std::string purpose;
    CURLM* multi = curl().multi_init();
    CURL* easy = curl().easy_init();

    explicit Connection(std::string purpose) : purpose(std::move(purpose)) {}
    ~Connection() {
        curl().easy_cleanup(easy);
        curl().multi_cleanup(multi);
    }
    Connection(const Connection&) = delete;
};

class ConnectionPool {
  public:
    std::unique_ptr<Connection> acquire(const std::string& purpose) {
        {
            const std::lock_guard lock{mutex_};
            const auto found = std::find_if(idle_.rbegin(), idle_.rend(), [&](const auto& connection) {
                return connection->purpose == purpose;
            });
            if (found != idle_.rend()) {
                auto connection = std::move(*found);
                idle_.erase(std::next(found).base());
                return connection;
            }
        }
        return std::make_unique<Connection>(purpose);
    }
    void release(std::unique_ptr<Connection> connection) {
        constexpr std::size_t max_size = 16;
        std::unique_ptr<Connection> oldest;  // destroyed after the mutex is released
        const std::lock_guard lock{mutex_};
        idle_.push_back(std::move(connection));
        if (idle_.size() <= max_size) return;
        oldest = std::move(idle_.front());
        idle_.erase(idle_.begin());
    }

  private:
    std::mutex mutex_;
    std::vector<std::unique_ptr<Connection>> idle_ GUARDED_BY(mutex_);  // most recently used last
};

ConnectionPool& connection_pool() {
    // Never destroyed: threads may still use it while the program ends.
    static ConnectionPool* const pool = new ConnectionPool;
    return *pool;
}

struct HeaderList {
    curl_slist* first = nullptr;
    HeaderList() = default;
    HeaderList(const HeaderList&) = delete;
    ~HeaderList() { curl().slist_free_all(first); }
    void add(const std::string& line) { first = curl().slist_append(first, line.c_str()); }
};

bool is_header_text(std::string_view text) {
    return std::none_of(text.begin(), text.end(), [](char c) { return c == '\r' || c == '\n' || c == '\0'; });
}

// Reads the parts of a body one after the other.
class PartReader {
  public:
    explicit PartReader(const std::vector<Part>& parts) : parts_(parts) {}

    std::uint64_t size() const {
        std::uint64_t sum = 0;
        for (const Part& part : parts_)
            sum += size_of(part);
        return sum;
    }
    void rewind() { number_ = offset_ = 0; }

    // Returns 0 at the end, nullopt if a file is unreadable or shorter than its part.
    std::optional<std::size_t> read(char* bytes, std::size_t max_size) {
        while (number_ < parts_.size() && offset_ == size_of(parts_[number_])) {
            ++number_;
            offset_ = 0;
        }
        if (number_ == parts_.size()) return 0;
        const Part& part = parts_[number_];
        max_size = std::min<std::uint64_t>(max_size, size_of(part) - offset_);
        if (part.file < 0) {
            part.text.copy(bytes, max_size, offset_);
        } else {
            const ssize_t count =
                ::pread(part.file, bytes, max_size, static_cast<off_t>(part.offset + offset_));
            if (count <= 0) return std::nullopt;
            max_size = static_cast<std::size_t>(count);
        }
        offset_ += max_size;
        return max_size;
    }

  private:
    static std::uint64_t size_of(const Part& part) { return part.file < 0 ? part.text.size() : part.length; }

    const std::vector<Part>& parts_;
    std::size_t number_ = 0;
    std::uint64_t offset_ = 0;
};

// The body of a request: text or parts.
struct Body {
    std::string_view text;
    const std::vector<Part>* parts = nullptr;

    bool empty() const { return text.empty() && !parts; }
};

std::optional<std::string> first_variable(std::initializer_list<const char*> names) {
    for (const char* const name : names)
        if (auto value = platform::user_environment_variable(name)) return value;
    return std::nullopt;
}

// Sends one request and receives its response, without following redirects.
class Exchange {
  public:
    Exchange(const Request& request, Clock::time_point end) : request_(request), end_(end) {}

    enum ProxyMode { direct, direct_first, through_proxy };

    Response run(const Url& url, const std::string& method, const Headers& headers, const Body& body,
                 ProxyMode proxy_mode) {
        const auto redirect_target = test_redirect(url.origin());
        const bool public_only = request_.allowed_hosts == Request::public_only && !redirect_target;
        const std::string origin = redirect_target.value_or(url.origin());
        auto connection = connection_pool().acquire(origin + (public_only                   ? " public"
                                                              : proxy_mode == through_proxy ? " by proxy"
                                                                                            : ""));
        easy_ = connection->easy;

        curl().easy_reset(easy_);
        set(CURLOPT_URL, (origin + url.target()).c_str());
        set(CURLOPT_PROTOCOLS_STR, "http,https");
        set(CURLOPT_NOSIGNAL, 1L);
        apply_ssl_cert_file(easy_);
        set(CURLOPT_QUICK_EXIT, 1L);  // otherwise a stop would wait for DNS
        constexpr milliseconds direct_connect_timeout{3000};
        const auto connect_time = proxy_mode == direct_first
                                      ? std::min(request_.connect_timeout, direct_connect_timeout)
                                      : request_.connect_timeout;
        set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(connect_time.count()));
        if (!request_.timeout_excludes_sending)
            set(CURLOPT_TIMEOUT_MS, std::max(1L, static_cast<long>(time_left().count())));
        if (!request_.on_data) set(CURLOPT_ACCEPT_ENCODING, "");
        if (request_.no_retry) {
            set(CURLOPT_FRESH_CONNECT, 1L);
            set(CURLOPT_FORBID_REUSE, 1L);
        }
        if (proxy_mode == through_proxy) {
            set(CURLOPT_PROXY, proxy_for(url).value_or("").c_str());
            set(CURLOPT_NOPROXY, first_variable({"no_proxy", "NO_PROXY"}).value_or("").c_str());
        } else {
            set(CURLOPT_NOPROXY, "*");
        }
        set(CURLOPT_OPENSOCKETFUNCTION, &open_socket);
        set(CURLOPT_OPENSOCKETDATA, public_only ? this : nullptr);
        set(CURLOPT_HEADERFUNCTION, &on_header);
        set(CURLOPT_HEADERDATA, this);
        set(CURLOPT_WRITEFUNCTION, &on_body);
        set(CURLOPT_WRITEDATA, this);
        set(CURLOPT_NOPROGRESS, 0L);
        set(CURLOPT_XFERINFOFUNCTION, &on_progress);
        set(CURLOPT_XFERINFODATA, this);
        HeaderList list;
        set_request(list, method, headers, body);

        const CURLcode result = transfer(connection->multi);
        curl_off_t sent = 0;
        curl().easy_getinfo(easy_, CURLINFO_PRETRANSFER_TIME_T, &sent);
        curl().easy_reset(easy_);  // removes pointers to data of this call
        connection_pool().release(std::move(connection));
        if (exception_) std::rethrow_exception(exception_);
        if (result != CURLE_OK && !ended_early_)
            throw HttpFailure{reason(result, sent > 0), response_.status != 0};
        response_.url = url.text();
        return std::move(response_);
    }

  private:
    template <class Value>
    void set(CURLoption option, Value value) {
        curl().easy_setopt(easy_, option, value);
    }
    milliseconds time_left() const { return std::chrono::duration_cast<milliseconds>(end_ - Clock::now()); }

    void set_request(HeaderList& list, const std::string& method, const Headers& headers, const Body& body) {
        for (const auto& [name, value] : headers)
            list.add(value.empty() ? name + ";" : name + ": " + value);
        if (method == "HEAD") {
            set(CURLOPT_NOBODY, 1L);
        } else if (!body.empty() || method == "POST" || method == "PUT" || method == "PATCH") {
            if (body.parts)
                set_parts(*body.parts);
            else
                set_text(body.text);
            list.add("Expect:");
            if (header(headers, "content-type").empty()) list.add("Content-Type:");
        }
        if (method != "GET" && method != "HEAD" && method != "POST")
            set(CURLOPT_CUSTOMREQUEST, method.c_str());
        set(CURLOPT_HTTPHEADER, list.first);
    }

    void set_text(std::string_view text) {
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(text.size()));
        set(CURLOPT_POSTFIELDS, text.empty() ? "" : text.data());
    }

    void set_parts(const std::vector<Part>& parts) {
        parts_.emplace(parts);
        set(CURLOPT_POST, 1L);
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(parts_->size()));
        set(CURLOPT_READFUNCTION, &read_parts);
        set(CURLOPT_READDATA, this);
        set(CURLOPT_SEEKFUNCTION, &seek_parts);
        set(CURLOPT_SEEKDATA, this);
    }

    CURLcode transfer(CURLM* multi) {
        curl().multi_add_handle(multi, easy_);
        CURLcode result = CURLE_ABORTED_BY_CALLBACK;
        {
            const std::stop_callback wake{request_.stop, [multi] { curl().multi_wakeup(multi); }};
            last_activity_ = last_sent_ = Clock::now();
            for (int running = 1; running && !should_abort();) {
                curl().multi_perform(multi, &running);
                if (running) curl().multi_poll(multi, nullptr, 0, poll_timeout(), nullptr);
            }
        }
        int waiting = 0;
        while (const CURLMsg* message = curl().multi_info_read(multi, &waiting))
            if (message->msg == CURLMSG_DONE) result = message->data.result;
        curl().multi_remove_handle(multi, easy_);
        return result;
    }

    bool should_abort() {
        if (request_.stop.stop_requested()) failed_ = HttpFailure::stopped;
        if (request_.idle_timeout.count() && Clock::now() - last_activity_ >= request_.idle_timeout)
            failed_ = HttpFailure::timed_out;
        if (request_.timeout_excludes_sending && time_left().count() <= 0) failed_ = HttpFailure::timed_out;
        return failed_.has_value();
    }

    int poll_timeout() const {
        if (!request_.idle_timeout.count()) return 1000;
        const auto rest =
            std::chrono::ceil<milliseconds>(last_activity_ + request_.idle_timeout - Clock::now());
        return static_cast<int>(std::clamp<milliseconds::rep>(rest.count(), 0, 1000));
    }

    HttpFailure::Reason reason(CURLcode result, bool sent) const {
        if (failed_) return *failed_;
        switch (result) {
            case CURLE_URL_MALFORMAT:
                return HttpFailure::invalid_url;
            case CURLE_COULDNT_RESOLVE_HOST:
                return HttpFailure::unknown_host;
            case CURLE_COULDNT_RESOLVE_PROXY:
            case CURLE_COULDNT_CONNECT:
                return HttpFailure::unreachable;
            case CURLE_OPERATION_TIMEDOUT:
                return sent ? HttpFailure::timed_out : HttpFailure::unreachable;
            case CURLE_SSL_CONNECT_ERROR:
            case CURLE_SSL_CACERT_BADFILE:
            case CURLE_PEER_FAILED_VERIFICATION:
                return HttpFailure::untrusted;
            case CURLE_GOT_NOTHING:
            case CURLE_SEND_ERROR:
            case CURLE_RECV_ERROR:
                return response_.status == 0 ? HttpFailure::no_response : HttpFailure::invalid_response;
            default:
                return HttpFailure::invalid_response;
        }
    }

    static curl_socket_t open_socket(void* exchange, curlsocktype type, curl_sockaddr* address) {
        if (exchange && !is_public(address->addr)) {
            static_cast<Exchange*>(exchange)->failed_ = HttpFailure::private_address;
            return CURL_SOCKET_BAD;
        }
        return net::open_socket(nullptr, type, address);
    }

    static bool is_public(const sockaddr& address) {
        char text[INET6_ADDRSTRLEN] = "";
        const void* const ip =
            address.sa_family == AF_INET
                ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in&>(address).sin_addr)
                : &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr;
        return ::inet_ntop(address.sa_family, ip, text, sizeof text) && !is_private_host(text);
    }

    static std::size_t read_parts(char* bytes, std::size_t, std::size_t max_size, void* exchange) {
        return static_cast<Exchange*>(exchange)->parts_->read(bytes, max_size).value_or(CURL_READFUNC_ABORT);
    }

    static int seek_parts(void* exchange, curl_off_t offset, int from) {
        if (offset != 0 || from != SEEK_SET) return CURL_SEEKFUNC_CANTSEEK;
        static_cast<Exchange*>(exchange)->parts_->rewind();
        return CURL_SEEKFUNC_OK;
    }

    static int on_progress(void* exchange, curl_off_t, curl_off_t, curl_off_t, curl_off_t sent) {
        auto& self = *static_cast<Exchange*>(exchange);
        if (sent != self.sent_) self.record_sent(sent);
        return 0;
    }

    void record_sent(curl_off_t sent) {
        constexpr milliseconds max_pause{5000};  // of a longer pause, only this much counts
        const auto now = Clock::now();
        const auto sending_time = std::min<Clock::duration>(now - last_sent_, max_pause);
        response_.sending_time += sending_time;
        if (request_.timeout_excludes_sending) end_ += sending_time;
        sent_ = sent;
        last_activity_ = last_sent_ = now;
    }

    static std::size_t on_header(const char* bytes, std::size_t, std::size_t size, void* exchange) {
        return static_cast<Exchange*>(exchange)->add_header(std::string_view{bytes, size}) ? size : 0;
    }

    bool add_header(std::string_view line) {
        constexpr std::size_t max_size = 1 << 18;
        last_activity_ = Clock::now();
        header_bytes_ += line.size();
        if (header_bytes_ > max_size) failed_ = HttpFailure::too_large;
        if (line.starts_with("HTTP/")) {  // also after an interim response
            response_.headers.clear();
            long status = 0;
            curl().easy_getinfo(easy_, CURLINFO_RESPONSE_CODE, &status);
            response_.status = static_cast<int>(status);
        } else if (const auto colon = line.find(':'); colon != std::string_view::npos) {
            response_.headers.emplace_back(line.substr(0, colon), base::trim(line.substr(colon + 1)));
        }
        return !failed_;
    }

    static std::size_t on_body(const char* bytes, std::size_t, std::size_t size, void* exchange) {
        auto& self = *static_cast<Exchange*>(exchange);
        try {
            return self.add_body(std::string_view{bytes, size}) ? size : 0;
        } catch (...) {  // must not pass through libcurl
            self.exception_ = std::current_exception();
            return 0;
        }
    }

    bool add_body(std::string_view piece) {
        last_activity_ = Clock::now();
        if (!response_.is_success()) {
            constexpr std::size_t max_size = 1 << 16;  // enough for an error message
            response_.body += piece.substr(0, max_size - response_.body.size());
            ended_early_ = response_.body.size() == max_size;
            return !ended_early_;
        }
        const std::size_t remaining = request_.max_bytes - body_bytes_;
        body_bytes_ += piece.size();
        if (piece.size() > remaining) {
            if (!request_.truncate_body) failed_ = HttpFailure::too_large;
            ended_early_ = request_.truncate_body;
            if (ended_early_) response_.body += piece.substr(0, remaining);
            return false;
        }
        if (!request_.on_data) {
            response_.body += piece;
            return true;
        }
        ended_early_ = !request_.on_data(piece);
        last_activity_ = Clock::now();  // time spent in on_data() is not the server's silence
        return !ended_early_;
    }

    const Request& request_;
    Clock::time_point end_;
    CURL* easy_ = nullptr;
    Response response_;
    std::optional<PartReader> parts_;
    Clock::time_point last_activity_;  // last time that data moved
    Clock::time_point last_sent_;      // last time that data was sent
    curl_off_t sent_ = 0;
    std::size_t header_bytes_ = 0;
    std::size_t body_bytes_ = 0;
    bool ended_early_ = false;
    std::optional<HttpFailure::Reason> failed_;
    std::exception_ptr exception_;
};

// Origins that were reached only through the proxy. Requests to them skip the direct connection.
class ProxyOnlyOrigins {
  public:
    bool contains(const std::string& origin) {
        const std::lock_guard lock{mutex_};
        return origins_.contains(origin);
    }
    void add(const std::string& origin) {
        const std::lock_guard lock{mutex_};
        origins_.insert(origin);
    }
    void remove(const std::string& origin) {
        const std::lock_guard lock{mutex_};
        origins_.erase(origin);
    }

  private:
    std::mutex mutex_;
    std::set<std::string> origins_ GUARDED_BY(mutex_);
};

bool may_use_proxy(const Request& request, const Url& url) {
    return proxy_for(url) && request.allowed_hosts == Request::anywhere && !is_local_host(url.host) &&
           !test_redirect(url.origin());
}

// Sends a request, and uses the proxy only if there is no direct connection. A laptop that has left the
// proxy's network switches back to direct connections.
Response exchange(const Request& request, Clock::time_point end, const Url& url, const std::string& method,
                  const Headers& headers, const Body& body) {
    static ProxyOnlyOrigins proxy_only_origins;
    const auto run = [&](Exchange::ProxyMode proxy_mode) {
        return Exchange{request, end}.run(url, method, headers, body, proxy_mode);
    };
    if (!may_use_proxy(request, url)) return run(Exchange::direct);
    const bool needed_proxy = proxy_only_origins.contains(url.origin());
    try {
        return run(needed_proxy ? Exchange::through_proxy : Exchange::direct_first);
    } catch (const HttpFailure& failure) {
        // In these two cases, nothing has been sent yet.
        if (failure.reason != HttpFailure::unknown_host && failure.reason != HttpFailure::unreachable) throw;
    }
    if (needed_proxy) {
        proxy_only_origins.remove(url.origin());
        return run(Exchange::direct);
    }
    Response response = run(Exchange::through_proxy);
    proxy_only_origins.add(url.origin());
    return response;
}

bool is_redirect(int status) {
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

// Removes all headers that could tell another host who is asking.
void remove_identifying_headers(Headers& headers) {
    std::erase_if(headers, [](const auto& header) {
        const std::string name = base::ascii_lower(header.first);
        return name != "accept" && name != "accept-language" && name != "user-agent";
    });
}

}  // namespace

HttpFailure::HttpFailure(Reason reason, bool response_started)
    : Failure(message_for(reason)), reason(reason), response_started(response_started) {}

std::string_view header(const Headers& headers, std::string_view name) {
    const std::string wanted = base::ascii_lower(name);
    for (const auto& [given, value] : headers)
        if (base::ascii_lower(given) == wanted) return value;
    return {};
}

std::optional<std::string> proxy_for(const Url& url) {
    return url.scheme == "https" ? first_variable({"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
                                 : first_variable({"http_proxy", "all_proxy", "ALL_PROXY"});
}

Response send(const Request& request) {
    const auto end = Clock::now() + request.timeout;
    auto url = parse_url(request.url);
    if (!url || (url->scheme != "http" && url->scheme != "https"))
        throw HttpFailure{HttpFailure::invalid_url};
    for (const auto& [name, value] : request.headers)
        if (!is_header_text(name) || !is_header_text(value))
            throw Failure{"A line break cannot be sent in a header"};

    std::string method = request.method;
    Headers headers = request.headers;
    Body body{request.body, request.parts.empty() ? nullptr : &request.parts};
    Response redirect;
    for (int followed = 0;; ++followed) {
        Response response;
        try {
            response = exchange(request, end, *url, method, headers, body);
        } catch (const HttpFailure& failure) {
            const bool leads_nowhere =
                failure.reason == HttpFailure::private_address || failure.reason == HttpFailure::unknown_host;
            if (followed == 0 || request.allowed_hosts != Request::public_only || !leads_nowhere) throw;
            return redirect;
        }
        if (!is_redirect(response.status) || followed == request.redirects) return response;
        const auto next = parse_url(response.header("location"), *url);
        if (response.header("location").empty() || !next || !next->scheme.starts_with("http"))
            return response;

        // Doesn't follow a redirect from https to http if the request has an Authorization header.
        if (url->scheme == "https" && next->scheme == "http" &&
            !header(request.headers, "authorization").empty())
            return response;

        const bool becomes_get = response.status == 303 || (response.status < 303 && method == "POST");
        if (becomes_get && method != "HEAD") {
            method = "GET";
            body = {};
            std::erase_if(headers, [](const auto& header) {
                return base::ascii_lower(header.first) == "content-type";
            });
        }
        if (next->origin() != url->origin()) {
            if (!body.empty()) return response;
            remove_identifying_headers(headers);
        }
        url = next;
        redirect = std::move(response);
    }
}

}  // namespace net
