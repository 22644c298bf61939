#pragma once

#include <array>
#include <string>

#include "quarnel/Export.h"

namespace quarnel {

/// The MD5 digest of RFC 1321. Good for cache keys, not for security.
class QUARNEL_API MD5Generator {
public:
    struct QUARNEL_API Hash {
        std::array<unsigned char, 16> bytes{};
        /// 32 lower-case hexadecimal digits; empty at first.
        std::string text;

        /// Rewrites `text` from `bytes`.
        void updateString();
        bool operator<(const Hash& other) const { return text < other.text; }
    };

    /// Neither can fail.
    static bool generate(const std::string& text, std::string& hex);
    static bool generate(const std::string& text, Hash& hash);
};

}  // namespace quarnel
