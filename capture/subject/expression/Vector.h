#pragma once

#include <cstdint>
#include <vector>

namespace CorePandrelTypesUtils {

/// An array that is copied in and out whole, whatever holds it.
template <class T>
class IVector {
public:
    virtual ~IVector() = default;

    virtual void Set(const T* i_pValues, std::uint32_t i_Count) = 0;
    virtual void CopyTo(IVector& o_rTarget) const = 0;

    IVector& operator=(const IVector& i_rSource) {
        if (this != &i_rSource) i_rSource.CopyTo(*this);
        return *this;
    }

protected:
    IVector() = default;
    IVector(const IVector&) = default;
};

/// An array whose values can be reached in place. Pointers are null while it is empty.
template <class T>
class IVectorDirect : public IVector<T> {
public:
    using IVector<T>::operator=;

    virtual const T* Data() const = 0;
    virtual T* Data() = 0;
    virtual std::uint32_t Size() const = 0;

    /// New values are 0. Returns the first value.
    virtual T* Resize(std::uint32_t i_Count) = 0;
};

/// A view of the caller's vector, which must outlive it.
template <class T>
class VVectorStdAdapter final : public IVectorDirect<T> {
public:
    explicit VVectorStdAdapter(std::vector<T>& io_rValues) : m_pValues(&io_rValues) {}

    VVectorStdAdapter& operator=(const VVectorStdAdapter& i_rSource) {
        IVector<T>::operator=(i_rSource);
        return *this;
    }
    using IVector<T>::operator=;

    void Set(const T* i_pValues, std::uint32_t i_Count) override {
        *m_pValues = std::vector<T>(i_pValues, i_pValues + i_Count);
    }
    void CopyTo(IVector<T>& o_rTarget) const override { o_rTarget.Set(Data(), Size()); }

    const T* Data() const override { return m_pValues->empty() ? nullptr : m_pValues->data(); }
    T* Data() override { return m_pValues->empty() ? nullptr : m_pValues->data(); }
    std::uint32_t Size() const override { return static_cast<std::uint32_t>(m_pValues->size()); }

    T* Resize(std::uint32_t i_Count) override {
        m_pValues->resize(i_Count);
        return Data();
    }

private:
    std::vector<T>* m_pValues;
};

}  // namespace CorePandrelTypesUtils
