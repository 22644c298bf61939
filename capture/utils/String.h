#pragma once

#include <string>

/// Text as it crosses the data interfaces of the legacy formats.
class IString {
public:
    virtual ~IString() = default;
    /// Null stands for the empty text.
    virtual void Set(const char* text) = 0;
    virtual void CopyTo(IString& other) const = 0;
};

class IStringDirect : public IString {
public:
    void CopyTo(IString& other) const override { other.Set(c_str()); }
    virtual const char* c_str() const = 0;
};

inline IString& CopyIString(IString& destination, const IString& source) {
    source.CopyTo(destination);
    return destination;
}

/// Holds its own text.
class VStringStd : public IStringDirect, public std::string {
public:
    VStringStd() = default;
    VStringStd(const IString& source) { CopyIString(*this, source); }
    VStringStd(const std::string& text) : std::string(text) {}
    VStringStd(const char* text) : std::string(text ? text : "") {}

    void Set(const char* text) override { assign(text ? text : ""); }
    const char* c_str() const override { return std::string::c_str(); }
};

/// Reads and writes a string of the caller's, which must outlive it.
class VStringStdAdapter : public IStringDirect {
public:
    explicit VStringStdAdapter(std::string& text) : m_Text(text) {}

    void Set(const char* text) override { m_Text = text ? text : ""; }
    const char* c_str() const override { return m_Text.c_str(); }

private:
    std::string& m_Text;
};

/// Reads a string of the caller's, which must outlive it, and ignores `Set`.
class VStringStdAdapterConst : public IStringDirect {
public:
    explicit VStringStdAdapterConst(const std::string& text) : m_Text(text) {}

    void Set(const char*) override {}
    const char* c_str() const override { return m_Text.c_str(); }

private:
    const std::string& m_Text;
};
