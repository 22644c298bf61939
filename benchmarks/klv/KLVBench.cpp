// Counts the instructions that framing and decoding one UAS Datalink packet takes, by running
// itself under callgrind for two numbers of packets.

#include <filesystem>
#include <stdexcept>

#include "benchmarks/support/Bench.h"
#include "quarnel/codecs/klv/Decoder.h"
#include "quarnel/misb/UASDatalinkMetadata.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

using namespace quarnel;
namespace klv = codecs::klv;

namespace {

constexpr double kBudget = 20'000;
constexpr int kPackets = 10'000;
// Must match the number of items in kPacket, or decode throws.
constexpr unsigned int kItems = 25;

// The literals join into one string of hexadecimal digits; the spaces only set the fields apart
// for the reader.
constexpr const char* kPacket =
    "060E2B34020B01010E01030101000000 8193"
    "0208 00046050584E0180 0309 4D697373696F6E2031 0502 71C2 0602 FD3D 0702 08B8"
    "0A08 4169726372616674 0B02 454F 0C0E 47656F6465746963205747533834"
    "0D04 5595B66D 0E04 5B5360C4 0F02 C221 1002 CD9C 1102 D917 1204 724A0A20 1304 87F84B86"
    "1404 00000000 1504 03830926 1602 1281 1704 F101A229 1804 14BC082B 1902 34F3"
    "3801 8C 3904 00B38EAC 4101 08 0102 0000";

void decode(int count) {
    const test::Bytes packet = test::fromHex(kPacket);
    klv::Decoder decoder;
    klv::LocalSet set;
    misb::UASDatalinkMetadata datalink;
    for (int i = 0; i < count; ++i) {
        // Starts from zero for each packet, so that a value left from the one before cannot hide a
        // failure.
        double latitude = 0;
        decoder.read(packet.data(), static_cast<unsigned int>(packet.size()));
        while (decoder.decode() != klv::Decoder::NONE) {
            // The same object serves all packets, so it is emptied before each update.
            datalink.clear();
            if (decoder.getLocalSet(set) && datalink.update(set)) {
                datalink.getSensorLatitude(latitude);
            }
        }
        // Zero stands for "no latitude was read", which works only while the latitude in kPacket
        // is not zero itself.
        if (latitude == 0 || set.getNumberOfItems() != kItems) {
            throw std::runtime_error("not decoded");
        }
    }
}

double countInstructions(int packets) {
    const test::TemporaryDirectory folder;
    const std::string profile = folder.path() + "/profile";
    // The link is resolved here, in this process, because under valgrind it could name another
    // program. The child gets an argument, so its main only decodes and does not start further
    // children.
    test::run({"valgrind", "--tool=callgrind", "--callgrind-out-file=" + profile,
               std::filesystem::read_symlink("/proc/self/exe"), std::to_string(packets)});
    const std::string text = test::readText(profile);
    const std::string label = "summary:";
    // The total follows the label; stod skips the blanks before it and stops after the number.
    return std::stod(text.substr(text.find(label) + label.size()));
}

}  // namespace

int main(int argc, char** argv) {
    if (argc > 1) {
        decode(std::stoi(argv[1]));
        return 0;
    }
    // Both runs share the same start-up cost, so subtracting removes it and leaves the cost of
    // 10,000 packets. With 250 million against 130 million instructions, a packet takes 12,000 and
    // the score is 20,000 / 12,000, or about 1.67.
    const double each = (countInstructions(2 * kPackets) - countInstructions(kPackets)) / kPackets;
    bench::report("klv", kBudget / each, "%.0f instructions a packet of %u items, against %.0f",
                  each, kItems, kBudget);
}
