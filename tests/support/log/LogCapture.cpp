/*
 * Puts a collecting writer into the global log and puts the former writer and level back at the
 * end. The log shares ownership of the writer, and a mutex guards its list, so threads may log
 * while a test reads.
 */
#include "tests/support/log/LogCapture.h"

#include <mutex>

namespace quarnel::test {

struct LogCapture::Writer : Zelm::ILogCategorised::IWriter {
    void Write(const Zelm::ILogCategorised::VMessage& message) override {
        const std::lock_guard lock(mutex);
        messages.push_back(
            {std::string(message.m_Category), message.m_Level, std::string(message.m_Text)});
    }

    std::mutex mutex;
    std::vector<Message> messages;
};

// The new writer must exist before it is swapped in, and the swap hands back the former one to
// keep.
LogCapture::LogCapture(int level)
    : _writer(std::make_shared<Writer>()),
      _previousWriter(Zelm::GlobalLog().SetWriter(_writer)),
      _previousLevel(Zelm::GlobalLog().GetLevel()) {
    Zelm::GlobalLog().SetLevel(level);
}

// Restores what was found at construction, so nested captures must end in reverse order.
LogCapture::~LogCapture() {
    Zelm::GlobalLog().SetLevel(_previousLevel);
    Zelm::GlobalLog().SetWriter(_previousWriter);
}

std::vector<LogCapture::Message> LogCapture::messages() const {
    // Copies under the lock, so the caller can walk the result while logging goes on.
    const std::lock_guard lock(_writer->mutex);
    return _writer->messages;
}

std::vector<std::string> LogCapture::texts() const {
    std::vector<std::string> texts;
    for (const Message& message : messages()) texts.push_back(message.text);
    return texts;
}

}  // namespace quarnel::test
