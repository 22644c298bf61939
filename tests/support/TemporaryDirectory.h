#pragma once

#include <string>
#include <string_view>

namespace quarnel::test {

/// A new, empty folder that goes, with all that it holds, when this object does.
class TemporaryDirectory {
public:
    TemporaryDirectory();
    ~TemporaryDirectory();
    TemporaryDirectory(const TemporaryDirectory&) = delete;
    TemporaryDirectory& operator=(const TemporaryDirectory&) = delete;

    const std::string& path() const { return _path; }

    /// The path of `name` inside the folder.
    std::string operator/(std::string_view name) const { return _path + '/' + std::string(name); }

private:
    std::string _path;
};

}  // namespace quarnel::test
