#include "streams.h"

#include <cstdlib>

#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/standard.h"

extern const kiv_submodule kiv_submodule_file;

[[maybe_unused]] static const bool started = engine_at_startup([] {
    kiv_stream_layer_startup(0);
    kiv_submodule_file.startup(MODULE_PERSISTENT, 0);
    kiv_register_url_stream_wrapper("kiv", &kiv_stream_kiv_wrapper);
    kiv_register_url_stream_wrapper("file", &kiv_plain_files_wrapper);
    kiv_register_url_stream_wrapper("data", &kiv_stream_rfc2397_wrapper);
});

void stream_test::SetUp() {
    host_test::SetUp();
    core_globals.allow_url_fopen = true;
    root = std::filesystem::temp_directory_path() / "kiv-XXXXXX";
    ASSERT_TRUE(mkdtemp(root.data()));
    std::filesystem::current_path(root);
}

void stream_test::TearDown() {
    kiv_stream_free_request_tables();
    for (char** path : {&file_stat_cache.stat_path, &file_stat_cache.lstat_path}) _efree(std::exchange(*path, nullptr));
    std::filesystem::current_path("/");
    std::filesystem::remove_all(root);
    host_test::TearDown();
}

std::string stream_test::warnings() {
    std::string all = engine_take_errors(), prefix = "Unknown: ";
    for (size_t at; (at = all.find(prefix)) != all.npos;) all.erase(at, prefix.size());
    return all;
}

static peer* peer_of(kiv_stream* s) { return static_cast<peer*>(s->abstract); }

static constexpr kiv_stream_ops peer_ops = {
    .write =
        [](kiv_stream* s, const char* bytes, size_t count) {
            count = std::min(count,
                             std::exchange(peer_of(s)->takes, peer_of(s)->takes - std::min(peer_of(s)->takes, count)));
            peer_of(s)->written.append(bytes, count);
            return count;
        },
    .read = [](kiv_stream* s, char* buffer, size_t count) -> size_t {
        auto& pieces = peer_of(s)->pieces;
        ++peer_of(s)->reads;
        peer_of(s)->closable = kiv_script_may_close(s);
        if (pieces.empty()) {
            s->eof = 1;
            return 0;
        }
        std::string piece = pieces.front().substr(0, count);
        pieces.front().erase(0, count);
        if (pieces.front().empty()) pieces.erase(pieces.begin());
        return piece.copy(buffer, count);
    },
    .close = [](kiv_stream*, int) { return 7; },
    .label = "peer",
};

kiv_stream* peer::stream(const char* mode, const char* persistent_id) {
    return _kiv_stream_alloc(&peer_ops, this, persistent_id, mode);
}
