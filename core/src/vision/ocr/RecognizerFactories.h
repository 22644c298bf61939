#pragma once

#include <memory>
#include <string>

#include "quarnel/base/ConfigurationFileElement.h"
#include "quarnel/vision/ocr/Recognizer.h"

namespace quarnel::vision::ocr {

/// Builds one kind of recognizer from the element that declares it in a template.
class RecognizerFactory {
public:
    virtual ~RecognizerFactory() = default;

    /// Null, with a message in the log, when the element is incomplete or its model cannot be read.
    /// Models are looked for in `directory`.
    virtual std::unique_ptr<Recognizer> allocate(const ConfigurationFileElement& element,
                                                 const std::string& directory) const = 0;
    /// The type that selects this kind.
    virtual std::string getName() const = 0;
};

class ConstantRecognizerFactory : public RecognizerFactory {
public:
    std::unique_ptr<Recognizer> allocate(const ConfigurationFileElement& element,
                                         const std::string& directory) const override;
    std::string getName() const override { return "constant"; }
};

class PCARecognizerFactory : public RecognizerFactory {
public:
    std::unique_ptr<Recognizer> allocate(const ConfigurationFileElement& element,
                                         const std::string& directory) const override;
    std::string getName() const override { return "pca"; }
};

}  // namespace quarnel::vision::ocr
