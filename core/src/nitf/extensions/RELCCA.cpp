#include "quarnel/nitf/RELCCA.h"

#include <climits>

#include "core/src/nitf/fields/FieldStreams.h"
#include "quarnel/base/Logger.h"

namespace quarnel::nitf {
namespace {

constexpr char kTag[] = "RELCCA";

}  // namespace

const std::string RELCCA::IDENTIFIER = kTag;

RELCCA::RELCCA() : TypedExtension(kTag, MIN_RECORD_LENGTH, UINT_MAX) {}

bool RELCCA::setDateReleaseabilityDeterminationAuthoritySource(const std::string& text) {
    return FieldReader(text).field(_date, RELDATE_LENGTH, Parser::isCCYYMMDD);
}

bool RELCCA::setList(ListEnum list, const std::string& text, const char* setter) {
    if (text.size() > MAX_BCS_N_LENGTH) {
        Logger::log(kTag, setter, "Input exceeds maximum length");
        return false;
    }
    _lists[list] = text;
    return true;
}

bool RELCCA::isPresent(unsigned int list) const {
    return list != COALITION_NATIONS || !_lists[COALITION_IDENTIFICATION].empty();
}

void RELCCA::format(FieldWriter& out) const {
    out.text(_date, RELDATE_LENGTH);
    for (unsigned int list = 0; list < LIST_COUNT; ++list) {
        if (isPresent(list)) out.counted(_lists[list], LNTH_LENGTH);
    }
}

bool RELCCA::parse(FieldReader& in) {
    bool valid = in.field(_date, RELDATE_LENGTH, Parser::isCCYYMMDD);
    for (unsigned int list = 0; list < LIST_COUNT; ++list) {
        if (list == COALITION_NATIONS && !(valid && isPresent(list))) continue;
        const std::optional<unsigned int> length = in.number(LNTH_LENGTH, MAX_BCS_N_LENGTH);
        valid = valid && length;
        if (valid) in.field(_lists[list], *length, Parser::isBCS_A);
    }
    if (in.atEnd()) return valid;
    Logger::log(kTag, "update",
                std::to_string(in.remaining()) + " bytes left over after parsing RELCCA");
    // One length too many is tolerated.
    return in.remaining() == LNTH_LENGTH && in.skip(LNTH_LENGTH) && valid;
}

}  // namespace quarnel::nitf
