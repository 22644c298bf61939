// Reads twelve texts off a frame, on one thread. Tesseract gets each text cut out, dark on light as
// it likes it best, as a single line of capitals and digits.

#include <tesseract/baseapi.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <numeric>
#include <sstream>
#include <stdexcept>

#include "benchmarks/support/Bench.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/ocr/Character.h"
#include "quarnel/vision/ocr/Item.h"
#include "quarnel/vision/ocr/Subitem.h"
#include "quarnel/vision/ocr/Template.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/photos/Photographs.h"

namespace {

using namespace quarnel;

constexpr unsigned int kWidth = 640;
constexpr unsigned int kHeight = 480;
constexpr unsigned int kFrames = 10;
constexpr char kFont[] = "/usr/share/fonts/truetype/liberation/LiberationMono-Bold.ttf";

using Texts = std::vector<std::string>;

/// The number of characters to insert, remove or replace.
std::size_t editDistance(const std::string& from, const std::string& to) {
    // One row of the usual table is enough. After some letters of `from`, row[j] is the distance
    // from those letters to the first j characters of `to`.
    std::vector<std::size_t> row(to.size() + 1);
    // Before any letter is read, reaching the first j characters takes j insertions.
    std::iota(row.begin(), row.end(), 0);
    for (const char letter : from) {
        // `diagonal` saves the value of the row above, one column to the left, before it is
        // overwritten. The increment stands for removing one more letter.
        std::size_t diagonal = row[0]++;
        for (std::size_t i = 0; i < to.size(); ++i) {
            const std::size_t replaced = diagonal + (letter != to[i]);
            diagonal = row[i + 1];
            // The cheapest of replacing or keeping, inserting and removing; `diagonal` by now
            // holds the old value of this very column. From "AB" to "AC" the row goes from 0 1 2
            // over 1 0 1 to 2 1 1, and the distance is 1.
            row[i + 1] = std::min({replaced, row[i] + 1, diagonal + 1});
        }
    }
    return row.back();
}

// Pairs the texts by position, so both lists need the same order: frame by frame, and item by item
// within a frame. Three errors in 120 characters give 0.975, and more errors than characters give
// a negative result.
double accuracy(const Texts& found, const Texts& truth) {
    std::size_t errors = 0;
    std::size_t characters = 0;
    for (std::size_t i = 0; i < truth.size(); ++i) {
        // at() throws if fewer texts were found than are expected.
        errors += editDistance(found.at(i), truth[i]);
        characters += truth[i].size();
    }
    return 1 - static_cast<double>(errors) / static_cast<double>(characters);
}

class Tesseract {
public:
    Tesseract() {
        if (_engine.Init(nullptr, "eng", tesseract::OEM_LSTM_ONLY) != 0) {
            throw std::runtime_error("Tesseract has no English model");
        }
        _engine.SetPageSegMode(tesseract::PSM_SINGLE_LINE);
        _engine.SetVariable("tessedit_char_whitelist", "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ");
        // The frames it is given are inverted beforehand, so it need not try the inversion itself.
        _engine.SetVariable("tessedit_do_invert", "0");
    }

    // Cuts the text out by the cells of the item's first subitem, from the first cell to the last,
    // with a margin around them. It takes the cells to stand in one row from left to right.
    std::string read(const unsigned char* frame, const vision::ocr::Item& item) {
        constexpr unsigned int margin = 4;
        const auto& cells = item.getSubitems().front()->getCharacters();
        // The numbers are unsigned, so a cell must lie at least `margin` pixels from the left and
        // the top of the frame, or the subtraction wraps around.
        const unsigned int left = cells.front()->getX() - margin;
        const unsigned int top = cells.front()->getY() - margin;
        const unsigned int right = cells.back()->getX() + cells.back()->getWidth() + margin;
        const unsigned int height = cells.front()->getHeight() + 2 * margin;
        // One byte a pixel, and kWidth bytes from one row to the next, because the cutout is still
        // part of the full frame. With left 96 and top 46 it starts at byte 46 * 640 + 96 = 29536.
        _engine.SetImage(frame + top * kWidth + left, right - left, height, 1, kWidth);
        // The caller owns the returned array and has to free it with delete[], which the array
        // form of unique_ptr does.
        const std::unique_ptr<char[]> text(_engine.GetUTF8Text());
        std::string result = text.get();
        // The recognized text ends in a line break, which the expected texts do not have. Left in,
        // it would count as an error.
        std::erase_if(result, [](char letter) { return letter == ' ' || letter == '\n'; });
        return result;
    }

private:
    tesseract::TessBaseAPI _engine;
};

}  // namespace

int main(int, char** arguments) {
    // Tesseract asks for four threads, which only the environment of a new process can refuse it.
    if (!std::getenv("OMP_THREAD_LIMIT")) {
        // Once set, the variable also keeps the new process from starting itself again.
        setenv("OMP_THREAD_LIMIT", "1", 1);
        execv("/proc/self/exe", arguments);
    }
    const test::TemporaryDirectory folder;
    test::runPython("benchmarks/ocr/burn.py", {folder.path(), test::photographPath("aero1.jpg"),
                                               kFont, std::to_string(kFrames)});
    test::Bytes frames = test::readFile(folder / "frames");
    test::Bytes inverted = frames;
    // Tesseract reads from this copy, while our side reads the frames as they were burnt. It is
    // made before the timing starts.
    for (auto& value : inverted) value = 255 - value;
    std::istringstream lines(test::readText(folder / "texts"));
    Texts truth;
    for (std::string line; std::getline(lines, line);) truth.push_back(line);
    vision::ocr::Template layout;
    if (layout.initialize(folder / "template.xml") != vision::ocr::Template::SUCCESS) return 1;
    Tesseract tesseract;

    Texts ours, theirs;
    // Makes the work that bench::compare() times: one pass over all frames and items, with `read`
    // given the item and the byte offset of the frame. A frame takes 640 * 480 = 307200 bytes, so
    // frame 2 starts at 614400.
    const auto readFrames = [&](Texts& texts, auto read) {
        // `read` is captured by value because it is a parameter of the outer lambda and is gone
        // when the work runs. The texts and the layout live on in main().
        return [&texts, &layout, read] {
            // The work runs once per round. Without this the texts of earlier rounds would pile up
            // and shift against the truth.
            texts.clear();
            for (unsigned int i = 0; i < kFrames; ++i) {
                for (const auto& item : layout.getItems()) {
                    texts.push_back(read(*item, i * kWidth * kHeight));
                }
            }
        };
    };
    const auto timing = bench::compare(
        readFrames(ours,
                   [&](vision::ocr::Item& item, std::size_t offset) {
                       Image frame;
                       frame.assignReference(frames.data() + offset, Size(kWidth, kHeight),
                                             Image::GREYSCALE, Image::TOP_LEFT);
                       std::string text;
                       item.recognize(text, frame, false);
                       return text;
                   }),
        readFrames(theirs,
                   [&](vision::ocr::Item& item, std::size_t offset) {
                       return tesseract.read(inverted.data() + offset, item);
                   }),
        3);
    // The times cover all kFrames frames and are divided down to one; the accuracy is that of the
    // last round.
    bench::report("ocr", timing.ratio(),
                  "%.2f ms a frame, %.1f%% of characters right; Tesseract %.1f ms, %.1f%%",
                  timing.ours * 1e3 / kFrames, 100 * accuracy(ours, truth),
                  timing.peer * 1e3 / kFrames, 100 * accuracy(theirs, truth));
}
