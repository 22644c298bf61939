#pragma once

#include <atomic>
#include <map>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::protocols::http {

/// One GET exchange: where it goes, and how it went. Any thread may read the status, the error and
/// its number; the rest belongs to the exchange until `isFinished`.
class QUARNEL_API Request {
public:
    enum StatusEnum : int {
        NOT_STARTED = 0,  ///< Also after a connection that could not be set up.
        SUCCEEDED = 1,
        ERROR_OCCURRED = 2,
        ABORTED = 3,
        DOWNLOADING = 4,  ///< Also while it waits for a worker.
        INVALID_OBJECT_RECEIVED = 5,
    };

    enum ErrorEnum : int {
        NONE = 0,
        INVALID_STATE = 1,
        EMPTY_REQUEST = 2,  ///< No query, or a control character in host, path or query.
        MEMORY_ERROR = 3,   ///< Also for a body that is too long.
        TCP_SOCKET_CREATE_FAILURE = 4,
        SOCKET_CONNECT_FAILURE = 5,
        SOCKET_WRITE_TIMEOUT = 6,
        SOCKET_READ_TIMEOUT = 7,
        SOCKET_GET_OPTION_FAILURE = 8,
        SOCKET_ERROR_NUMBER = 9,  ///< The error number is an `errno` value.
        SOCKET_WRITE_FAILURE = 10,
        SOCKET_READ_FAILURE = 11,
        INVALID_RESPONSE_FORMAT = 12,
        RESPONSE_ERROR_CODE = 13,  ///< The error number is a status code other than 200 and 202.
        SERVER_EXCEPTION = 14,     ///< Text came where an image was expected.
    };

    enum ContentTypeEnum : int { OTHER = 0, APPLICATION = 1, TEXT = 2, IMAGE = 3 };

    /// A response's header fields. Names and values are in lower case.
    using Headers = std::map<std::string, std::string>;

    explicit Request(ContentTypeEnum expectedContentType = OTHER);
    virtual ~Request();

    virtual void setStatus(StatusEnum status) { _status = status; }
    virtual StatusEnum getStatus() const { return _status; }
    virtual void setError(ErrorEnum error) { _error = error; }
    virtual ErrorEnum getError() const { return _error; }
    virtual void setErrorNumber(int number) { _errorNumber = number; }
    virtual int getErrorNumber() const { return _errorNumber; }
    /// Whether the text that comes with a failing status code goes into the message.
    virtual void setIncludeResponseText(bool include) { _includeResponseText = include; }

    virtual std::string getHost() const = 0;
    virtual unsigned short getPort() const = 0;
    /// Without the leading "/". It is sent as it is, like the query: encode both beforehand.
    virtual std::string getPath() const = 0;
    /// Without the leading "?".
    virtual std::string getQuery() const = 0;

    /// Composes the message from status and error, unless the request succeeded.
    virtual void reportFailure();
    /// Judges a complete response. An override calls this first, consumes the body if it is true,
    /// and calls `finished` either way.
    virtual bool responseReceived(Buffer& body, const Headers& headers);
    /// Ends the request with `ERROR_OCCURRED`.
    virtual void fail(const std::string& message);
    /// The request has ended and its connection task has let go of it, so it may be deleted.
    virtual bool isFinished() const { return _finished && !_heldByTask; }
    /// Called once as the exchange ends, well or badly, unless it was aborted. An override calls
    /// this last.
    virtual void finished() { _finished = true; }

    virtual std::string getStatusText();
    virtual std::string getErrorText();
    /// The status code, and for 301 where the resource went. Redirects are not followed.
    virtual std::string getResponseCodeText();
    const std::string& getMessage() const { return _message; }

protected:
    std::string _message;
    /// What follows the "/" in the response's content type.
    std::string _contentSubtype;

private:
    friend class ConnectionTask;

    ContentTypeEnum readContentType();

    std::atomic<StatusEnum> _status = NOT_STARTED;
    std::atomic<ErrorEnum> _error = NONE;
    std::atomic<int> _errorNumber = 0;
    std::atomic<bool> _finished = false;
    std::atomic<bool> _heldByTask = false;
    Headers _headers;
    ContentTypeEnum _expectedContentType;
    bool _includeResponseText = false;
};

}  // namespace quarnel::protocols::http
