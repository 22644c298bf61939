#pragma once

#include <memory>
#include <string>
#include <vector>

#include "libs/diagnostics/GlobalLog.h"

namespace quarnel::test {

/// Collects the messages of the diagnostics log, at the given global level, while it lives.
class LogCapture {
public:
    struct Message {
        std::string category;
        int level;
        std::string text;

        bool operator==(const Message&) const = default;
    };

    explicit LogCapture(int level = Zelm::ILogCategorised::Default);
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;
    ~LogCapture();

    std::vector<Message> messages() const;
    std::vector<std::string> texts() const;

private:
    struct Writer;
    std::shared_ptr<Writer> _writer;
    std::shared_ptr<Zelm::ILogCategorised::IWriter> _previousWriter;
    int _previousLevel;
};

}  // namespace quarnel::test
