// Hosts by name and by address, and this host's network interfaces.
#pragma once

#include <sys/socket.h>

#include "Vorn/base/vorn_types.h"

// The numeric text of an IPv4 or IPv6 address, which the caller releases. Null for null, and for any other family.
extern "C" vorn_string* kiv_inet_ntop(const sockaddr* address);
