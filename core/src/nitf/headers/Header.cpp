/*
 * Defines the security fields and their starting values, which the file header and the segment
 * subheaders share by calling Header::read and Header::write amid their own fields.
 */
#include "quarnel/nitf/Header.h"

#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {
namespace {

// The empty first alternative lets the reason be left out; the others are a space or one capital
// letter.
constexpr std::string_view kReasons = "| |A|B|C|D|E|F|G|H|I|J|K|L|M|N|O|P|Q|R|S|T|U|V|W|X|Y|Z";

}  // namespace

constinit const FieldRow Header::FIELDS[] = {
    {CLAS, oneOf(1, "T|S|C|R|U").reads("T|S|C|R|U").initially("U")},
    {CLSY, upTo(2)},
    {CODE, upTo(11)},
    {CTLH, upTo(2)},
    {REL, upTo(20)},
    {DCTP, oneOf(2, "| |  |DD|DE|GD|GE|O|X|O |X ").reads("  |DD|DE|GD|GE|O |X ")},
    {DCDT, emptyOr(8)},
    {DCXM, upTo(4)},
    {DG, oneOf(1, "| |S|C|R").reads(" |S|C|R")},
    {DGDT, emptyOr(8)},
    {CLTX, upTo(43)},
    {CATP, oneOf(1, "| |O|D|M").reads(" |O|D|M")},
    {CAUT, upTo(40)},
    {CRSN, oneOf(1, kReasons).reads(kReasons)},
    {SRDT, emptyOr(8)},
    {CTLN, upTo(15)},
    {ENCRYP, exactly(1).initially("0")},
};

Header::Header() : _fields(FIELDS) {}

}  // namespace quarnel::nitf
