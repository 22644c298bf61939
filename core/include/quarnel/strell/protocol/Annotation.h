#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Serial.h"

namespace quarnel::strell {

/// A mark that a user has placed on an archive's media. The payload is borrowed and may be null.
class QUARNEL_API Annotation : public Serial {
public:
    Annotation() = default;
    Annotation(unsigned int id, unsigned int type, Buffer* payload, const std::string& author,
               const Point<int>& position, unsigned int source);

    /// Unique within one archive; assigned when the annotation is created.
    unsigned int getID() const { return _id; }
    void setID(unsigned int id) { _id = id; }
    /// Defined by the application; the payload store chooses the payload's form by it.
    unsigned int getType() const { return _type; }
    void setType(unsigned int type) { _type = type; }
    Buffer* getPayload() const { return _payload; }
    void setPayload(Buffer* payload) { _payload = payload; }
    std::string getAuthor() const { return _author; }
    void setAuthor(const std::string& author) { _author = author; }
    /// In the application's coordinates; z is neither sent nor stored.
    Point<int> getPosition() const { return _position; }
    void setPosition(const Point<int>& position) { _position = position; }
    /// Defined by the application.
    unsigned int getSource() const { return _source; }
    void setSource(unsigned int source) { _source = source; }

    /// Copies the payload's bytes too. False, with nothing changed, when `target` has no buffer
    /// for them.
    bool copy(Annotation& target) const;

    bool serialize(Serializer& serializer) const override;
    /// A payload for which no buffer is attached is skipped, and fails the read.
    bool deserialize(Deserializer& deserializer) override;

private:
    unsigned int _id = 0;
    unsigned int _type = 0;
    Buffer* _payload = nullptr;
    std::string _author;
    Point<int> _position;
    unsigned int _source = 0;
};

}  // namespace quarnel::strell
