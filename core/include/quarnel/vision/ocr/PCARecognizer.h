#pragma once

#include <memory>
#include <string>
#include <vector>

#include "quarnel/base/Point.h"
#include "quarnel/vision/ocr/Recognizer.h"

namespace quarnel {
class Buffer;
}

namespace quarnel::vision::ocr {

class PCAModel;

/// Compares a cell with a principal-component model of each class of characters, at the nominal
/// position and then at a few pixels around it, until one class fits much better than the others,
/// and no better farther out. Clones share the model.
class QUARNEL_API PCARecognizer : public Recognizer {
public:
    static constexpr unsigned int MAXIMUM_SEARCH_RADIUS = 2;

    /// Each throws `DataFileInvalid` for a model that is damaged or cut off, and `DataFileNotFound`
    /// for a file that cannot be opened. A buffer is read up to the end of the model.
    explicit PCARecognizer(Buffer& buffer);
    explicit PCARecognizer(const std::string& filename);
    /// These read the older form of a model, which does not tell its own shape.
    PCARecognizer(unsigned int width, unsigned int height, unsigned int numberOfClasses,
                  unsigned int numberOfComponents, Buffer& buffer);
    PCARecognizer(unsigned int width, unsigned int height, unsigned int numberOfClasses,
                  unsigned int numberOfComponents, const std::string& filename);
    ~PCARecognizer() override;

    /// Finds the class of the character whose cell has its top-left corner at `position`. False
    /// when no class stands out before the search leaves the frame or ends.
    bool classify(unsigned int& category, const Point<unsigned int>& position, const Image& frame);

    /// Also "?" for a character that fits the cell less well than bare ground, which in a cell that
    /// may be blank reads as "".
    std::string recognize(const Character& character, const Image& frame) override;
    Recognizer* clone() const override;
    virtual std::string getName() const { return "PCARecognizer"; }

    /// How many pixels around the nominal position are searched; 2 at first, and at most.
    void setSearchRadius(unsigned int radius);
    unsigned int getSearchRadius() const { return _searchRadius; }

private:
    friend class Character;
    struct Match;

    explicit PCARecognizer(std::shared_ptr<const PCAModel> model);
    PCARecognizer(const PCARecognizer&) = default;

    /// `blanks` marks the classes that count as ground. In a cell that `isFilled` for certain, a
    /// character that stands out from the ground need not be as far from the next.
    Match findMatch(const Point<unsigned int>& position, const Image& frame,
                    std::vector<bool> blanks, bool isFilled) const;
    /// Whether a class shows nothing, or reads as nothing.
    bool isBlank(unsigned int category) const;
    std::string read(const Point<unsigned int>& position, const Image& frame,
                     bool mayBeBlank) const;
    /// Whether no character is there, not even a dim one or one that does not stand out.
    bool isBare(const Point<unsigned int>& position, const Image& frame) const;
    /// Whether the ground there is unlike every character, which would be seen on it.
    bool wouldShowText(const Point<unsigned int>& position, const Image& frame) const;

    std::shared_ptr<const PCAModel> _model;
    unsigned int _searchRadius = MAXIMUM_SEARCH_RADIUS;
};

}  // namespace quarnel::vision::ocr
