/*
 * Holds a standard deviation and correlation coefficient pack as raw codes behind one mutex and
 * converts it from and to its byte form. The parse control byte sets the layout: the byte lengths
 * of both code tables and whether a bit vector marks the pairs that are present. A caller either
 * fills the contents with update() or sizes them with set() and then stores values one by one.
 * Coefficients are kept in a dense table indexed by pair, so an absent pair has a slot in memory
 * but no bytes in the pack. The row and column overloads turn their arguments into a pair index
 * first.
 */
#include "quarnel/misb/StdDevCorrCoef.h"

#include <algorithm>

#include "core/src/misb/items/Format.h"
#include "libs/checks/Guarded.h"

namespace quarnel::misb {
namespace {

using Lock = std::lock_guard<std::mutex>;

constexpr unsigned int kLargestSize = 65536;
/// In bytes. An absent pair takes a bit of the pack, but up to seven bytes here.
constexpr std::size_t kLargestSparseMatrix = 1 << 24;
constexpr unsigned char kBitVectorFlag = 0x08;

// Pairs run from the highest bit down: pair 0 is 0x80 of byte 0, and pair 10 is 0x20 of byte 1.
unsigned char bitOf(std::size_t pair) {
    return 0x80 >> pair % 8;
}

// The exponent follows from the length: two bytes give 14, and a range 2 wide times 2^14 is
// 0x8000, half of what two bytes can hold.
items::Coding coefficientCoding(std::size_t length) {
    return items::imapb(static_cast<std::uint8_t>(length), {-1, 1},
                        static_cast<int>(8 * length - 2));
}

// Callers must check the index and a length above zero first, as the address of an element is
// taken here.
std::uint64_t loadCode(const codecs::Bytes& codes, std::size_t index, std::size_t length) {
    return bytes::ByteReader(&codes[index * length], length).unsignedOf(length);
}

// Writes the lowest byte last, so codes are big-endian. Bits beyond the length are dropped:
// 0x12345 in two bytes is stored as 23 45.
void storeCode(codecs::Bytes& codes, std::size_t index, std::size_t length, std::uint64_t code) {
    for (std::size_t i = length; i-- > 0; code >>= 8) codes[index * length + i] = code & 0xFF;
}

}  // namespace

const klv::Key StdDevCorrCoef::PACK_KEY =
    klv::makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 03 21 00 00 00");

// Rounds up to whole bytes: 10 pairs need (10 + 7) / 8 = 2.
std::size_t StdDevCorrCoef::Contents::bitVectorLength() const {
    return parseControl & kBitVectorFlag ? (pairCount() + 7) / 8 : 0;
}

// Guards each index into the coefficients. With a coefficient length of 0 the table is empty, so
// no pair has a place and the loops over pairs end at once.
bool StdDevCorrCoef::Contents::hasPlaceFor(std::size_t pair) const {
    return pair < pairCount() && coefficientLength() != 0;
}

// Without a bit vector each pair counts as present. With one, the pair must be below pairCount(),
// which hasPlaceFor() checks beforehand.
bool StdDevCorrCoef::Contents::isPresent(std::size_t pair) const {
    return bitVector.empty() || bitVector[pair / 8] & bitOf(pair);
}

bool StdDevCorrCoef::Contents::read(codecs::ByteSpan value) {
    bytes::ByteReader reader(value);
    size = klv::readOid(reader);
    parseControl = reader.u8();
    // Must come before the sizes below are worked out, since they grow with the matrix.
    if (size > kLargestSize) return false;
    bitVector = codecs::toBytes(reader.bytes(bitVectorLength()));
    deviations = codecs::toBytes(reader.bytes(size * deviationLength()));
    if (!reader.ok()) return false;

    const std::size_t length = coefficientLength();
    const std::size_t room = pairCount() * length;
    // Limits the allocation before it is made. Without a bit vector all coefficients must still be
    // in the reader, so its remaining bytes are the bound. With one, a short pack may describe a
    // large table: at two bytes each, 16 MiB holds the 8386560 pairs of a 4096 matrix, but not
    // those of 4097.
    const std::size_t mostRoom =
        bitVector.empty() ? reader.remaining() : std::max(value.size(), kLargestSparseMatrix);
    if (room > mostRoom) return false;
    coefficients.resize(room);
    for (std::size_t pair = 0; hasPlaceFor(pair) && reader.ok(); ++pair) {
        if (isPresent(pair)) std::ranges::copy(reader.bytes(length), &coefficients[pair * length]);
    }
    return reader.ok();
}

StdDevCorrCoef::StdDevCorrCoef() : _key(PACK_KEY) {}

void StdDevCorrCoef::getDefaultPackKey(unsigned char key[16]) {
    items::copyKey(PACK_KEY, key);
}

void StdDevCorrCoef::getPackKey(unsigned char key[16]) const {
    const Lock lock(_mutex);
    items::copyKey(_key, key);
}

void StdDevCorrCoef::setPackKey(const unsigned char key[16]) {
    const Lock lock(_mutex);
    _key = klv::toKey(key);
}

bool StdDevCorrCoef::update(const klv::FixedLengthPack& pack) {
    const Lock lock(_mutex);
    Contents received;
    const bool isSound = pack.getKey() == _key && received.read(pack.getBytes());
    // A foreign key or a malformed pack empties the contents instead of keeping the previous ones.
    _contents = isSound ? std::move(received) : Contents();
    return isSound;
}

bool StdDevCorrCoef::encode(klv::FixedLengthPack& pack) const {
    const Lock lock(_mutex);
    codecs::Bytes value;
    klv::appendOid(value, _contents.size);
    bytes::ByteWriter writer(value);
    writer.u8(_contents.parseControl).bytes(_contents.bitVector).bytes(_contents.deviations);
    const std::size_t length = _contents.coefficientLength();
    for (std::size_t pair = 0; _contents.hasPlaceFor(pair); ++pair) {
        if (_contents.isPresent(pair)) {
            writer.bytes({&_contents.coefficients[pair * length], length});
        }
    }
    return pack.set(_key, value);
}

bool StdDevCorrCoef::copy(StdDevCorrCoef& target) const {
    if (&target == this) return true;
    // Locks both without deadlock when two threads copy in opposite directions. The test above
    // keeps one mutex from being locked twice.
    const std::scoped_lock lock(_mutex, target._mutex);
    target._key = _key;
    target._contents = _contents;
    return true;
}

void StdDevCorrCoef::clear() {
    set(0, 0);
}

bool StdDevCorrCoef::set(unsigned int size, unsigned char parseControl) {
    const Lock lock(_mutex);
    _contents = {};
    if (size > kLargestSize) return false;
    return checks::guarded([&] {
        // Built aside and moved in last, so a resize that throws leaves the contents empty. The
        // vectors start zeroed, so with a bit vector each pair begins as absent.
        Contents contents{size, parseControl};
        contents.bitVector.resize(contents.bitVectorLength());
        contents.deviations.resize(size * contents.deviationLength());
        contents.coefficients.resize(contents.pairCount() * contents.coefficientLength());
        _contents = std::move(contents);
        return true;
    });
}

bool StdDevCorrCoef::set(unsigned int size, unsigned char deviationLength,
                         unsigned char coefficientLength, bool withBitVector) {
    // Each length has three bits in the control byte. Lengths 2 and 3 with a bit vector give 0x20
    // | 0x08 | 0x03 = 0x2B.
    if (deviationLength > 7 || coefficientLength > 7) return false;
    return set(size,
               deviationLength << 4 | (withBitVector ? kBitVectorFlag : 0) | coefficientLength);
}

unsigned int StdDevCorrCoef::getMatrixSize() const {
    const Lock lock(_mutex);
    return _contents.size;
}

unsigned char StdDevCorrCoef::getParseControlByte() const {
    const Lock lock(_mutex);
    return _contents.parseControl;
}

std::vector<unsigned char> StdDevCorrCoef::getBitVector() const {
    const Lock lock(_mutex);
    return _contents.bitVector;
}

// Gives the raw code, not a decoded deviation. An empty table means a deviation length of 0 or an
// empty matrix.
bool StdDevCorrCoef::getStandardDeviation(unsigned long long& code, unsigned int row) const {
    const Lock lock(_mutex);
    if (row >= _contents.size || _contents.deviations.empty()) return false;
    code = loadCode(_contents.deviations, row, _contents.deviationLength());
    return true;
}

bool StdDevCorrCoef::setStandardDeviation(unsigned long long code, unsigned int row) {
    const Lock lock(_mutex);
    if (row >= _contents.size || _contents.deviations.empty()) return false;
    storeCode(_contents.deviations, row, _contents.deviationLength(), code);
    return true;
}

bool StdDevCorrCoef::getCorrelationCoefficient(double& value, unsigned int pair) const {
    const Lock lock(_mutex);
    if (!_contents.hasPlaceFor(pair) || !_contents.isPresent(pair)) return false;
    const std::size_t length = _contents.coefficientLength();
    const std::uint64_t code = loadCode(_contents.coefficients, pair, length);
    return coefficientCoding(length).decode(code, value) == items::Reading::Valid;
}

bool StdDevCorrCoef::setCorrelationCoefficient(double value, unsigned int pair) {
    const Lock lock(_mutex);
    if (!_contents.hasPlaceFor(pair)) return false;
    const std::size_t length = _contents.coefficientLength();
    const auto code = coefficientCoding(length).encode(value);
    // A value that can't be encoded leaves both the old code and the presence bit as they were.
    if (!code) return false;
    storeCode(_contents.coefficients, pair, length, *code);
    if (!_contents.bitVector.empty()) _contents.bitVector[pair / 8] |= bitOf(pair);
    return true;
}

// Only drops the presence bit; the stored code stays but is skipped by the getter and encode().
// Fails without a bit vector, as absence can't be expressed then.
bool StdDevCorrCoef::clearCorellationCoefficient(unsigned int pair) {
    const Lock lock(_mutex);
    if (pair / 8 >= _contents.bitVector.size()) return false;
    _contents.bitVector[pair / 8] &= ~bitOf(pair);
    return true;
}

bool StdDevCorrCoef::getCorrelationCoefficient(double& value, unsigned int row,
                                               unsigned int column) const {
    const auto pair = pairOf(row, column);
    return pair && getCorrelationCoefficient(value, *pair);
}

bool StdDevCorrCoef::setCorrelationCoefficient(double value, unsigned int row,
                                               unsigned int column) {
    const auto pair = pairOf(row, column);
    return pair && setCorrelationCoefficient(value, *pair);
}

bool StdDevCorrCoef::clearCorellationCoefficient(unsigned int row, unsigned int column) {
    const auto pair = pairOf(row, column);
    return pair && clearCorellationCoefficient(*pair);
}

std::optional<unsigned int> StdDevCorrCoef::pairOf(unsigned int row, unsigned int column) const {
    // getMatrixSize() locks and releases the mutex, so the caller must not hold it. The pair
    // overloads lock again and check the index anew.
    const std::size_t size = getMatrixSize();
    const std::size_t low = std::min(row, column), high = std::max(row, column);
    if (low == high || high >= size) return std::nullopt;
    // Numbers the upper triangle row by row, with either argument order. In a 4 by 4 matrix (0,1)
    // is 0, (0,3) is 2, (1,2) is 4 + 2 - 3 = 3 and (2,3) is 8 + 3 - 6 = 5.
    return static_cast<unsigned int>(size * low + high - (low + 1) * (low + 2) / 2);
}

}  // namespace quarnel::misb
