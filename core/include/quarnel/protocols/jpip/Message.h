#pragma once

#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::protocols::jpip {

/// One message of a JPIP response (ISO/IEC 15444-9 A.2): a range of a data-bin, or the response's
/// end.
class QUARNEL_API Message {
public:
    /// A message may leave out its class and codestream, which are then those of the one that this
    /// object read last. A failure leaves the message as it was, but not the read position.
    bool read(Buffer& buffer);
    void clear() { *this = Message(); }

    bool isValid() const { return _valid; }
    unsigned long long getBinID() const { return _binID; }
    unsigned int getClassID() const { return _classID; }
    unsigned int getCodeStreamIndex() const { return _codeStream; }
    unsigned int getMessageOffset() const { return _offset; }
    unsigned int getMessageLength() const { return _body.size(); }
    bool isAuxiliarySet() const { return _classID % 2 == 1; }
    unsigned int getAuxiliary() const { return _auxiliary; }
    bool containsLastByte() const { return _lastByte; }
    bool isEndOfRequest() const { return _endOfResponse; }
    unsigned int getReasonCode() const { return _reason; }

    /// Appends the body.
    void getData(Buffer& data) const;
    /// `data` has room for `getMessageLength` bytes.
    void getData(unsigned char* data) const;

private:
    bool readHeader(Buffer& buffer, unsigned char first, unsigned int& length);
    bool readEndHeader(Buffer& buffer, unsigned int& length);

    bool _valid = false, _lastByte = false, _endOfResponse = false;
    unsigned long long _binID = 0;
    unsigned int _classID = 0, _codeStream = 0, _offset = 0, _auxiliary = 0, _reason = 0;
    std::vector<unsigned char> _body;
};

}  // namespace quarnel::protocols::jpip
