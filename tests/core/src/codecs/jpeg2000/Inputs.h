#pragma once

#include "core/src/codecs/stream/BufferBytes.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace quarnel::codecs::jpeg2000 {

/// A buffer that starts with bytes in it.
struct Input : Buffer {
    explicit Input(const Bytes& bytes) { appendBytes(*this, bytes); }
    explicit Input(const std::string& hex) : Input(test::fromHex(hex)) {}
};

/// Has OpenJPEG compress 100 by 70 pixels of three 8-bit components into `path`.
inline Bytes compressNoise(const std::string& path, const std::string& options) {
    test::writeFile(path + ".raw", test::randomBytes(100 * 70 * 3, 1));
    test::run(
        test::words("opj_compress -F 100,70,3,8,u -i " + path + ".raw -o " + path + " " + options));
    return test::readFile(path);
}

}  // namespace quarnel::codecs::jpeg2000
