#pragma once

#define CURL_DISABLE_TYPECHECK  // its macros would hide the members of the table
#include <curl/curl.h>
#undef curl_easy_setopt
#undef curl_easy_getinfo

namespace net {

// Functions of libcurl. It is loaded at the first use, because linking it would delay every start by 6 ms.
struct Curl {
    decltype(&::curl_easy_init) easy_init;
    decltype(&::curl_easy_reset) easy_reset;
    decltype(&::curl_easy_cleanup) easy_cleanup;
    decltype(&::curl_easy_setopt) easy_setopt;
    decltype(&::curl_easy_getinfo) easy_getinfo;
    decltype(&::curl_easy_perform) easy_perform;
    decltype(&::curl_easy_send) easy_send;
    decltype(&::curl_easy_recv) easy_recv;
    decltype(&::curl_easy_strerror) easy_strerror;
    decltype(&::curl_multi_init) multi_init;
    decltype(&::curl_multi_cleanup) multi_cleanup;
    decltype(&::curl_multi_add_handle) multi_add_handle;
    decltype(&::curl_multi_remove_handle) multi_remove_handle;
    decltype(&::curl_multi_perform) multi_perform;
    decltype(&::curl_multi_poll) multi_poll;
    decltype(&::curl_multi_wakeup) multi_wakeup;
    decltype(&::curl_multi_info_read) multi_info_read;
    decltype(&::curl_slist_append) slist_append;
    decltype(&::curl_slist_free_all) slist_free_all;
    decltype(&::curl_url) url;
    decltype(&::curl_url_cleanup) url_cleanup;
    decltype(&::curl_url_set) url_set;
    decltype(&::curl_url_get) url_get;
    decltype(&::curl_free) free;
};

const Curl& curl();

// Trusts the certificates in SSL_CERT_FILE, as the user's other programs do. libcurl ignores it by itself.
void apply_ssl_cert_file(CURL* easy);

// For CURLOPT_OPENSOCKETFUNCTION: a socket that no child program inherits.
curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address);

}  // namespace net
