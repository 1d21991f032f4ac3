// The texts of an HTTP client: the request that it sends, and the URL that a redirection leads to.
#pragma once

#include "ext/standard/formats/url.h"
#include "main/streams/context_options.h"

// One request of an open.
struct kiv_http_request {
    const vorn_string* url_text;
    const kiv_url* url; // it has a scheme, a host and, for HTTP, a port
    kiv_context_options options;
    bool uses_tls;
    bool is_tunnelled;   // through a proxy, which doesn't see the request
    bool needs_full_url; // since only the proxy speaks its scheme
    bool is_redirected;
    bool left_origin; // it was redirected to another scheme, host or port than the script named
    bool became_get;  // by a redirection, which leaves the script's method and content behind

    bool has_method(std::string_view name) const { return vorn_equals_ci(method(), name); }
    std::string_view method() const {
        const vorn_string* given = became_get ? nullptr : options.text("method");
        return given ? vorn_view(given) : "GET";
    }
};

// These return a string that is the caller's. Making the request calls the context's notifier and may raise a notice.
vorn_string* kiv_http_request_text(const kiv_http_request& request);
vorn_string* kiv_http_tunnel_request_text(const kiv_http_request& request);
vorn_string* kiv_http_redirection_target(const kiv_http_request& request, std::string_view location);
