#include "tests/support/media/Clip.h"

#include <sstream>

#include "tests/support/Process.h"

namespace quarnel::test {

Clip::Clip(const ClipRecipe& recipe) {
    std::ostringstream inputs;
    std::ostringstream outputs;
    if (!recipe.video.empty()) {
        inputs << " -f lavfi -i testsrc2=size=" << recipe.width << 'x' << recipe.height
               << ":rate=" << recipe.frameRate << ",trim=end_frame=" << recipe.frames;
        outputs << " -c:v " << recipe.video << " -pix_fmt yuv420p -g " << recipe.keyInterval
                << " -bf " << recipe.bFrames;
    }
    if (!recipe.audio.empty()) {
        inputs << " -f lavfi -i sine=frequency=440:sample_rate=48000:duration="
               << static_cast<double>(recipe.frames) / recipe.frameRate;
        outputs << " -c:a " << recipe.audio;
    }
    Arguments command = words("ffmpeg -nostdin -v error" + inputs.str() + outputs.str() +
                              " -threads 1 " + recipe.options + " -f " + recipe.format);
    command.push_back(path());
    run(command);
}

Clip::Clip(std::span<const std::uint8_t> bytes) {
    writeFile(path(), bytes);
}

}  // namespace quarnel::test
