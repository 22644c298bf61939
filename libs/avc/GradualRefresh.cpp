#include "libs/avc/GradualRefresh.h"

namespace quarnel::avc {

bool GradualRefresh::isOverAt(const SlicedPicture& picture, bool isRecoveryPoint,
                              const OrderRules& rules) {
    if (_last && _last != picture) {
        _steps += (picture.frameNumber - _last->frameNumber) & (rules.frameNumbers - 1);
        _fields += _last->isField ? 1 : 2;
    }
    _last = picture;
    if (_steps >= _frames && (picture.isReference || _frames == 0)) return true;
    // Encoders that count B pictures too promise the end late, but begin no refresh before it.
    return isRecoveryPoint && _fields / 2 >= _frames;
}

}  // namespace quarnel::avc
