#include "net/curl.h"

#include <dlfcn.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/failure.h"
#include "platform/login_shell.h"

namespace net {

namespace {

template <class Function>
void find(void* library, const char* name, Function& function) {
    function = reinterpret_cast<Function>(::dlsym(library, name));
    if (!function) throw Failure{"The network library of this system is too old"};
}

Curl load() {
    void* const library = ::dlopen("libcurl.so.4", RTLD_NOW | RTLD_LOCAL);
    if (!library) throw Failure{"The network library of this system is missing (libcurl.so.4)"};
    decltype(&::curl_global_init) global_init;
    find(library, "curl_global_init", global_init);
    global_init(CURL_GLOBAL_DEFAULT);

    Curl table;
    find(library, "curl_easy_init", table.easy_init);
    find(library, "curl_easy_reset", table.easy_reset);
    find(library, "curl_easy_cleanup", table.easy_cleanup);
    find(library, "curl_easy_setopt", table.easy_setopt);
    find(library, "curl_easy_getinfo", table.easy_getinfo);
    find(library, "curl_easy_perform", table.easy_perform);
    find(library, "curl_easy_send", table.easy_send);
    find(library, "curl_easy_recv", table.easy_recv);
    find(library, "curl_easy_strerror", table.easy_strerror);
    find(library, "curl_multi_init", table.multi_init);
    find(library, "curl_multi_cleanup", table.multi_cleanup);
    find(library, "curl_multi_add_handle", table.multi_add_handle);
    find(library, "curl_multi_remove_handle", table.multi_remove_handle);
    find(library, "curl_multi_perform", table.multi_perform);
    find(library, "curl_multi_poll", table.multi_poll);
    find(library, "curl_multi_wakeup", table.multi_wakeup);
    find(library, "curl_multi_info_read", table.multi_info_read);
    find(library, "curl_slist_append", table.slist_append);
    find(library, "curl_slist_free_all", table.slist_free_all);
    find(library, "curl_url", table.url);
    find(library, "curl_url_cleanup", table.url_cleanup);
    find(library, "curl_url_set", table.url_set);
    find(library, "curl_url_get", table.url_get);
    find(library, "curl_free", table.free);
    return table;
}

}  // namespace

const Curl& curl() {
    static const Curl table = load();  // a failed load is tried again at the next use
    return table;
}

void apply_ssl_cert_file(CURL* easy) {
    const auto file = platform::user_environment_variable("SSL_CERT_FILE");
    if (file && ::access(file->c_str(), R_OK) == 0) curl().easy_setopt(easy, CURLOPT_CAINFO, file->c_str());
}

curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address) {
    return ::socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

}  // namespace net
