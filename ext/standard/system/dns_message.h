// Reads the answer of a name server, in which no count and no length is trusted.
#pragma once

#include <arpa/nameser.h>

#include <span>

#include "Vorn/base/vorn_types.h"

// The sections are read in their order. Behind a malformed record nothing more is found.
class kiv_dns_message {
public:
    explicit kiv_dns_message(std::span<const unsigned char> bytes) : bytes(bytes) {}

    size_t count(ns_sect section) const; // as the header has it

    bool skip_questions(); // false when they are malformed

    // Adds the section's records of this type, or with ns_t_any all, to the list as arrays. Without a list they are
    // only skipped. Records of an unknown type are left out, unless they are wanted raw.
    void read_records(ns_sect section, int type, bool raw, vval* list);

    // Adds the names of the answer section's MX records to one list, and their preferences to the other. False when a
    // name is malformed.
    bool read_exchanges(vval* hosts, vval* weights);

private:
    std::span<const unsigned char> bytes;
    size_t at = 0;
};
