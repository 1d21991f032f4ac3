// The formats of crypt() against the system's own, for salts that both accept.
#include <dlfcn.h>

#include <random>
#include <string>

#include <gtest/gtest.h>

#include "ext/standard/crypt/crypt.h"

namespace {

std::string ours(const std::string& password, const std::string& salt) {
    vorn_string* hash = kiv_crypt(password.data(), password.size(), salt.data(), salt.size(), true);
    if (!hash) return "(null)";
    std::string text{vorn_view(hash)};
    vorn_string_release(hash);
    return text;
}

TEST(Crypt, LikeTheSystem) {
    void* library = dlopen("libcrypt.so.1", RTLD_NOW);
    if (!library) GTEST_SKIP() << dlerror();
    auto system_crypt = reinterpret_cast<char* (*)(const char*, const char*)>(dlsym(library, "crypt"));
    ASSERT_TRUE(system_crypt);

    std::mt19937 random{1};
    auto salt = [&](size_t length) {
        std::string text(length, '\0');
        for (char& c : text) c = crypt_salt_alphabet[random() % 64];
        return text;
    };
    for (size_t length : {0, 1, 8, 9, 16, 17, 33, 64, 72, 73, 100}) {
        for (int lowest : {32, 1}) { // only ASCII, or any byte
            std::string password(length, '\0');
            for (char& c : password) c = static_cast<char>(lowest + random() % (lowest == 1 ? 255 : 95));
            for (const std::string& setting : {
                     salt(2),
                     "_3..." + salt(4),
                     "$1$" + salt(random() % 9),
                     "$5$rounds=1000$" + salt(1 + random() % 16),
                     "$6$rounds=1001$" + salt(1 + random() % 16),
                     "$2a$04$" + salt(21) + "u",
                     "$2b$04$" + salt(21) + ".",
                     "$2x$04$" + salt(21) + "e",
                     "$2y$05$" + salt(21) + "O",
                 }) {
                std::string expected = system_crypt(password.c_str(), setting.c_str());
                EXPECT_EQ(ours(password, setting), expected) << "password of " << length;
                EXPECT_EQ(ours(password, expected), expected);                         // theirs verifies here
                EXPECT_EQ(system_crypt(password.c_str(), expected.c_str()), expected); // and ours there
            }
        }
    }
    dlclose(library);
}

} // namespace
