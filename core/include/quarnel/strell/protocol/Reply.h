#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/Serial.h"

namespace quarnel::strell {

/// The answer to a `Command`. The payload is borrowed, and shared by copies.
class QUARNEL_API Reply : public Serial {
public:
    enum ReturnStatusEnum : unsigned int { SUCCEEDED = 0, FAILED = 1, PENDING = 2 };

    explicit Reply(Buffer* payload) : _payload(payload) {}

    ReturnStatusEnum getReturnStatus() const { return _status; }
    void setReturnStatus(ReturnStatusEnum status) { _status = status; }
    /// Explains a failure, or adds to a success; may be empty.
    std::string getReturnStatusString() const { return _statusString; }
    void setReturnStatusString(const std::string& text) { _statusString = text; }
    Buffer* getPayload() const { return _payload; }

    bool serialize(Serializer& serializer) const override;
    /// A payload for which no buffer is attached is skipped.
    bool deserialize(Deserializer& deserializer) override;

private:
    ReturnStatusEnum _status = PENDING;
    std::string _statusString;
    Buffer* _payload;
};

}  // namespace quarnel::strell
