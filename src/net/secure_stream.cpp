#include "net/secure_stream.h"

#include <algorithm>
#include <fmt/format.h>
#include <poll.h>
#include <sys/socket.h>

#include "net/curl.h"
#include "net/http.h"

namespace net {

namespace {

using std::chrono::milliseconds;

milliseconds until(SecureStream::Clock::time_point deadline) {
    return std::chrono::ceil<milliseconds>(deadline - SecureStream::Clock::now());
}

// Whether this is a plain host name or IP address, without characters that would change the URL.
bool is_host(std::string_view host) {
    return !host.empty() && host.find_first_of("/\\?#@%[] \t\r\n") == std::string_view::npos;
}

}  // namespace

SecureStream::SecureStream(const std::string& host, std::uint16_t port, milliseconds connect_timeout,
                           Clock::time_point deadline)
    : easy_(curl().easy_init()), connect_timeout_(connect_timeout), deadline_(deadline) {
    try {
        if (!is_host(host) || port == 0) throw HttpFailure{HttpFailure::invalid_url};
        const bool is_ipv6 = host.find(':') != std::string::npos;
        connect(fmt::format("https://{}:{}", is_ipv6 ? '[' + host + ']' : host, port));
    } catch (...) {
        curl().easy_cleanup(easy_);
        throw;
    }
}

SecureStream::~SecureStream() {
    if (socket_ >= 0) ::shutdown(socket_, SHUT_RD);  // otherwise cleanup may wait for a silent server
    curl().easy_cleanup(easy_);
}

void SecureStream::connect(const std::string& address) {
    const auto set = [this](CURLoption option, auto value) { curl().easy_setopt(easy_, option, value); };
    set(CURLOPT_URL, address.c_str());
    set(CURLOPT_CONNECT_ONLY, 1L);
    set(CURLOPT_SSL_ENABLE_ALPN, 0L);
    set(CURLOPT_NOPROXY, "*");
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // otherwise cleanup waits for DNS
    set(CURLOPT_CONNECTTIMEOUT_MS,
        static_cast<long>(std::max(until(deadline_), milliseconds{1}).count()));  // includes TLS
    apply_ssl_cert_file(easy_);
    set(CURLOPT_OPENSOCKETFUNCTION, open_socket);
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFODATA, this);
    set(
        CURLOPT_XFERINFOFUNCTION, +[](void* stream, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
            const auto& self = *static_cast<SecureStream*>(stream);
            curl_off_t connected = 0;
            curl().easy_getinfo(self.easy_, CURLINFO_CONNECT_TIME_T, &connected);
            return connected == 0 && Clock::now() - self.began_ > self.connect_timeout_ ? 1 : 0;
        });
    const CURLcode result = curl().easy_perform(easy_);
    if (result == CURLE_OPERATION_TIMEDOUT) throw HttpFailure{HttpFailure::timed_out};
    if (result != CURLE_OK) throw HttpFailure{HttpFailure::unreachable};
    curl_socket_t socket = -1;
    curl().easy_getinfo(easy_, CURLINFO_ACTIVESOCKET, &socket);
    socket_ = socket;
}

void SecureStream::send(std::string_view bytes) {
    while (!bytes.empty()) {
        std::size_t sent = 0;
        const CURLcode result = curl().easy_send(easy_, bytes.data(), bytes.size(), &sent);
        if (result == CURLE_AGAIN)
            wait(POLLOUT);
        else if (result != CURLE_OK)
            throw HttpFailure{HttpFailure::invalid_response};
        bytes.remove_prefix(sent);
    }
}

std::size_t SecureStream::receive(std::string& bytes) {
    char piece[65'536];
    for (;;) {
        std::size_t size = 0;
        const CURLcode result = curl().easy_recv(easy_, piece, sizeof piece, &size);
        if (result == CURLE_AGAIN) {
            wait(POLLIN);
            continue;
        }
        if (result != CURLE_OK || size == 0) throw HttpFailure{HttpFailure::invalid_response};
        if (Clock::now() >= deadline_) throw HttpFailure{HttpFailure::timed_out};  // even if it keeps sending
        bytes.append(piece, size);
        return size;
    }
}

void SecureStream::wait(short event) {
    pollfd ready{socket_, event, 0};
    const auto left = until(deadline_);
    if (left.count() <= 0 || ::poll(&ready, 1, static_cast<int>(left.count())) == 0)
        throw HttpFailure{HttpFailure::timed_out};
}

}  // namespace net
