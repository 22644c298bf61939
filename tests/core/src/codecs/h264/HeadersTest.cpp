/*
 * Compares what the parameter sets and slice headers give back with the trace that ffmpeg writes
 * for the same encoded clips. Each side becomes a list of units, and each unit a map from element
 * name to number; both lists leave out SEI units, so equal indices mean the same unit. Parser
 * reads the units in stream order, because a picture set needs its sequence set and a slice needs
 * both. Rarer syntax is built by hand from bits, and damaged units only have to be survived.
 */
#include <gmock/gmock.h>

#include <map>
#include <sstream>

#include "quarnel/codecs/h264/NALUDecoder.h"
#include "quarnel/codecs/h264/PictureParameterSet.h"
#include "quarnel/codecs/h264/SequenceParameterSet.h"
#include "quarnel/codecs/h264/SliceHeader.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"

namespace quarnel::codecs::h264 {
namespace {

using test::Bytes;
using testing::ElementsAre;
using Elements = std::map<std::string, std::int64_t>;

// The keys are the names in ffmpeg's trace, which may differ from those of the getters; only an
// exact match is compared. The HRD arrays are asked for element 0 only when the parameters are
// valid, since at(0) throws on an empty one.
Elements elementsOf(const SequenceParameterSet& sps) {
    const VUIParameters vui = sps.getVUIParameters();
    const HRDParameters hrd = vui.getNALHRDParameters();
    return {
        {"profile_idc", sps.getProfileIDC()},
        {"constraint_set0_flag", sps.getConstraintSet0Flag()},
        {"constraint_set1_flag", sps.getConstraintSet1Flag()},
        {"level_idc", sps.getLevelIDC()},
        {"seq_parameter_set_id", sps.getSeqParameterSetID()},
        {"chroma_format_idc", sps.getChromaFormatIDC()},
        {"bit_depth_luma_minus8", sps.getBitDepthLumaMinus8()},
        {"log2_max_frame_num_minus4", sps.getLog2MaxFrameNumMinus4()},
        {"pic_order_cnt_type", sps.getPicOrderCntType()},
        {"log2_max_pic_order_cnt_lsb_minus4", sps.getLog2MaxPicOrderCntLSBMinus4()},
        {"max_num_ref_frames", sps.getNumRefFrames()},
        {"pic_width_in_mbs_minus1", sps.getPicWidthInMBSMinus1()},
        {"pic_height_in_map_units_minus1", sps.getPicHeightInMapUnitsMinus1()},
        {"frame_mbs_only_flag", sps.getFrameMBSOnlyFlag()},
        {"mb_adaptive_frame_field_flag", sps.getMBAdaptiveFrameFieldFlag()},
        {"direct_8x8_inference_flag", sps.getDirect8x8InferenceFlag()},
        {"frame_crop_right_offset", sps.getFrameCropRightOffset()},
        {"frame_crop_bottom_offset", sps.getFrameCropBottomOffset()},
        {"aspect_ratio_idc", vui.getAspectRatioIDC()},
        {"sar_width", vui.getSARWidth()},
        {"sar_height", vui.getSARHeight()},
        {"video_format", vui.getVideoFormat()},
        {"colour_primaries", vui.getColourPrimaries()},
        {"matrix_coefficients", vui.getMatrixCoefficients()},
        {"chroma_sample_loc_type_top_field", vui.getChromaSampleLocTypeTopField()},
        {"num_units_in_tick", vui.getNumUnitsInTick()},
        {"time_scale", vui.getTimeScale()},
        {"bit_rate_scale", hrd.getBitRateScale()},
        {"bit_rate_value_minus1[0]", hrd.isValid() ? hrd.getBitRateValueMinus1().at(0) : 0},
        {"cpb_size_value_minus1[0]", hrd.isValid() ? hrd.getCPBSizeValueMinus1().at(0) : 0},
        {"dpb_output_delay_length_minus1", hrd.getDPBOutputDelayLengthMinus1()},
        {"pic_struct_present_flag", vui.getPicStructPresentFlag()},
        {"log2_max_mv_length_vertical", vui.getLog2MaxMVLengthVertical()},
        {"max_num_reorder_frames", vui.getNumReorderFrames()},
        {"max_dec_frame_buffering", vui.getMaxDecFrameBuffering()},
    };
}

Elements elementsOf(const PictureParameterSet& pps) {
    return {
        {"pic_parameter_set_id", pps.getPicParameterSetID()},
        {"entropy_coding_mode_flag", pps.getEntropyCodingModeFlag()},
        {"bottom_field_pic_order_in_frame_present_flag", pps.getPicOrderPresentFlag()},
        {"num_ref_idx_l0_default_active_minus1", pps.getNumRefIdxl0ActiveMinus1()},
        {"weighted_pred_flag", pps.getWeightedPredFlag()},
        {"weighted_bipred_idc", pps.getWeightedBipredIDC()},
        {"pic_init_qp_minus26", pps.getPicInitQPMinus26()},
        {"chroma_qp_index_offset", pps.getChromaQPIndexOffset()},
        {"deblocking_filter_control_present_flag", pps.getDeblockingFilterControlPresentFlag()},
        {"transform_8x8_mode_flag", pps.getTransform8x8ModeFlag()},
        {"pic_scaling_matrix_present_flag", pps.getPicScalingMatrixPresentFlag()},
        {"second_chroma_qp_index_offset", pps.getSecondChromaQPIndexOffset()},
    };
}

Elements elementsOf(const SliceHeader& slice) {
    return {
        {"first_mb_in_slice", slice.getFirstMBInSlice()},
        {"slice_type", slice.getSliceType()},
        {"frame_num", slice.getFrameNum()},
        {"field_pic_flag", slice.getFieldPicFlag()},
        {"idr_pic_id", slice.getIDRPicID()},
        {"pic_order_cnt_lsb", slice.getPicOrderCntLSB()},
        {"delta_pic_order_cnt_bottom", slice.getDeltaPicOrderCntBottom()},
        {"direct_spatial_mv_pred_flag", slice.getDirectSpatialMVPredFlag()},
        {"num_ref_idx_l0_active_minus1", slice.getNumRefIdxl0ActiveMinus1()},
        {"num_ref_idx_l1_active_minus1", slice.getNumRefIdxl1ActiveMinus1()},
        {"cabac_init_idc", slice.getCABACInitIDC()},
        {"slice_qp_delta", slice.getSliceQPDelta()},
        {"disable_deblocking_filter_idc", slice.getDisableDeblockingFilterIDC()},
        {"slice_alpha_c0_offset_div2", slice.getSliceAlphaC0OffsetDiv2()},
        {"slice_beta_offset_div2", slice.getSliceBetaOffsetDiv2()},
    };
}

/// The elements of every parameter set and slice header, as ffmpeg reads them.
std::vector<Elements> traceHeaders(const std::string& path) {
    test::Process ffmpeg(test::words("ffmpeg -nostdin -nostats -i " + path +
                                     " -c copy -bsf:v trace_headers -f null -"));
    const std::string log = ffmpeg.wait().errors;
    // Skips what was logged before the first packet, so headers printed during setup are not
    // counted as units of the stream. If there is no such line, substr throws and the test fails.
    std::istringstream lines(log.substr(log.find("] Packet:")));
    std::vector<Elements> units;
    for (std::string line; std::getline(lines, line);) {
        const auto words = test::words(line);  // [trace_headers @ 0x1] 8 profile_idc 0110 = 100
        if (words.size() != 8 || words[6] != "=") continue;
        // Each unit starts with this bit, so it opens a new map. It has to come first, because
        // back() needs an element to work on.
        if (words[4] == "forbidden_zero_bit") units.emplace_back();
        units.back()[words[4]] = std::stoll(words[7]);
    }
    // unitsOf leaves these out too, and the two lists must keep the same indices.
    std::erase_if(units, [](Elements& unit) { return unit["nal_unit_type"] == NALU::SEI; });
    return units;
}

std::vector<NALU> unitsOf(const Bytes& stream) {
    NALUDecoder decoder;
    decoder.read(stream.data(), stream.size());
    std::vector<NALU> units;
    NALU unit;
    // The last unit has no start code behind it and comes out only after flush. The loop ends when
    // even a flush yields no further unit.
    while (decoder.decode(unit) || (decoder.flush() && decoder.decode(unit))) {
        if (unit.getType() != NALU::SEI) units.push_back(unit);
    }
    return units;
}

/// Keeps the sets against which later units are read.
struct Parser {
    SequenceParameterSet sps;
    PictureParameterSet pps;
    SliceHeader slice;

    // Gives an empty map if the unit is refused. A later set replaces the kept one of its kind
    // whatever its ID, and a type other than the two sets is read as a slice.
    Elements read(const NALU& unit) {
        if (unit.getType() == NALU::SEQUENCE_PARAMETER_SET) {
            return sps.read(unit) ? elementsOf(sps) : Elements{};
        }
        if (unit.getType() == NALU::PICTURE_PARAMETER_SET) {
            return pps.read(unit, sps) ? elementsOf(pps) : Elements{};
        }
        return slice.read(unit, sps, pps) ? elementsOf(slice) : Elements{};
    }
};

/// Packs a text of 0s and 1s; other characters only separate the elements.
Bytes fromBits(std::string_view text) {
    Bytes bytes;
    int count = 0;
    for (const char bit : text) {
        if (bit != '0' && bit != '1') continue;
        if (count % 8 == 0) bytes.push_back(0);
        // The first bit goes to the top of the byte, so 0100 0001 1 gives 41 80 in hex; the unused
        // bits of the last byte stay zero.
        bytes.back() |= (bit - '0') << (7 - count++ % 8);
    }
    return bytes;
}

TEST(H264Headers, EqualTheTraceOfFfmpeg) {
    const test::ClipRecipe recipes[] = {
        {.options = "-profile:v baseline -x264-params slices=2:sps-id=3"},
        {.bFrames = 3, .options = "-vf fade=in:0:20 -x264-params deblock=-2,3:cqm=jvt"},
        {.height = 136, .bFrames = 2, .options = "-flags +ildct+ilme"},
        {.width = 170, .options = "-pix_fmt yuv444p10le -x264-params cqm=jvt"},
        {.width = 170, .height = 130, .options = "-pix_fmt yuv422p"},
        {.width = 162,
         .height = 138,
         .options = "-vf setsar=7/5 -colorspace bt709 -b:v 200k -maxrate 200k -bufsize 300k "
                    "-x264-params nal-hrd=vbr:chromaloc=2"},
    };
    // Counts how often the trace held each name. The += below creates an entry of 0 even if the
    // trace lacks the name, so the last loop reports an element that was not compared in any
    // recipe, such as one with a misspelled key.
    std::map<std::string, int> comparisons;
    for (test::ClipRecipe recipe : recipes) {
        SCOPED_TRACE(recipe.options);
        recipe.format = "h264";
        const test::Clip clip(recipe);
        const std::vector<NALU> units = unitsOf(clip.bytes());
        const std::vector<Elements> expected = traceHeaders(clip.path());
        ASSERT_EQ(units.size(), expected.size());

        Parser parser;
        for (std::size_t index = 0; index < units.size(); ++index) {
            const Elements elements = parser.read(units[index]);
            ASSERT_FALSE(elements.empty()) << "unit " << index;
            for (const auto& [name, value] : elements) {
                comparisons[name] += expected[index].contains(name);
                if (!expected[index].contains(name)) continue;
                EXPECT_EQ(value, expected[index].at(name)) << name << " of unit " << index;
            }
        }
        // Cropping has to be applied here: a width of 170 is coded as 11 macroblocks, or 176
        // pixels, of which 6 are cut off.
        EXPECT_EQ(parser.sps.getFrameSize(), Size(recipe.width, recipe.height));
    }
    for (const auto& [name, count] : comparisons) EXPECT_GT(count, 0) << name;
}

// What the encoder above never writes: order type 1, own scaling lists, slice groups, fields.
TEST(H264Headers, ReadTheRarerSyntax) {
    // The first scaling list starts from 8 with a delta of 2, then -10 makes the next value 0, so
    // 10 fills all 16 places. In the second list the first delta, -8, gives 0 at once, which
    // selects the default list and leaves this one empty. The size is 11 macroblocks by 9 map
    // units; with frame_mbs_only_flag 0 a map unit is 32 lines high, hence 176 by 288.
    const Bytes spsBits = fromBits(
        "01100100 00000000 00011110 1, 010 1 1 0, 1 (1 00100 000010101)(1 000010001) 000000,"
        "1, 010 0 011 010 011 (010 00101), 010 0 0001011 0001001 0 0 1 0 0, 1");
    SequenceParameterSet sps;
    ASSERT_TRUE(sps.read(spsBits.data(), spsBits.size()));
    EXPECT_EQ(sps.getScalingList().at(0), Bytes(16, 10));
    ASSERT_TRUE(sps.getSeqScalingListPresentFlag().at(1));
    EXPECT_TRUE(sps.getScalingList().at(1).empty());
    EXPECT_THAT(sps.getOffsetForRefFrame(), ElementsAre(1, -2));
    EXPECT_EQ(sps.getFrameSize(), Size(176, 288));

    PictureParameterSet pps;
    // Puts the slice group part into an otherwise fixed set. Each successful call replaces pps, so
    // the last one, two groups of type 4 with a change rate of 2, is what the slice below is read
    // against.
    const auto readGroups = [&](const std::string& groups) {
        const Bytes bits = fromBits("1 1 0 1" + groups + "1 1 0 00 1 1 00100 0 0 0, 1");
        return pps.read(bits.data(), bits.size(), sps);
    };
    ASSERT_TRUE(readGroups("010 1 (010 011)"));
    EXPECT_THAT(pps.getRunLengthMinus1(), ElementsAre(1, 2));
    ASSERT_TRUE(readGroups("010 011 (010 011)"));
    EXPECT_THAT(pps.getBottomRight(), ElementsAre(2));
    // With three groups the IDs end at 2 and take two bits each, so 11, or 3, is refused.
    EXPECT_FALSE(readGroups("011 00111 010 (10 11)"));
    ASSERT_TRUE(readGroups("011 00111 010 (10 01)"));
    EXPECT_THAT(pps.getSliceGroupID(), ElementsAre(2, 1));
    ASSERT_TRUE(readGroups("010 00101 1 010"));
    // The set ends before this element, which then takes the value of the first offset, 00100 or
    // 2.
    EXPECT_EQ(pps.getSecondChromaQPIndexOffset(), 2);

    // A bottom field of an SP slice in a second view; 99 map units at a rate of 2 take 6 bits.
    const Bytes sliceBits = fromBits(
        "00110100 01000000 00000001 00000001, 1 00100 1 0101 1 1 00101, 0, 1 (00101 1) 00100,"
        "1 (00100 1 1) 1, 010 1 011, 110001, 1");
    NALU unit;
    unit.set(sliceBits.data(), sliceBits.size(), true);
    SliceHeader slice;
    ASSERT_TRUE(slice.read(unit, sps, pps));
    EXPECT_TRUE(slice.getBottomFieldFlag());
    EXPECT_EQ(slice.getDeltaPicOrderCnt(0), -2);
    EXPECT_EQ(slice.getSliceQSDelta(), -1);
    // 99 / 2 rounds up to 50, and the values 0 to 50 need six bits; 110001 is 49.
    EXPECT_EQ(slice.getSliceGroupChangeCycle(), 49u);

    // The picture set still names sequence set 0, so both the slice and a new picture set must be
    // refused.
    sps.setSeqParameterSetID(1);
    EXPECT_FALSE(slice.read(unit, sps, pps));
    EXPECT_FALSE(readGroups("1"));
}

TEST(H264Headers, ASetThatEndsBeforeItsLastFlagsIsRefused) {
    // Each text fills exactly 40 bits, so fromBits adds no padding that could pass for the missing
    // flags. The first stops after a cropping flag of 1, the second before the VUI flag, the third
    // before direct_8x8_inference_flag.
    for (const char* ending : {"00111 0 1 1 1 1 1", "00111 0 1 1 1 1 0", "00111 0 011 1 1"}) {
        const Bytes bits = fromBits(std::string("01000010 00000000 00011110 1 1 011") + ending);
        SequenceParameterSet sps;
        EXPECT_FALSE(sps.read(bits.data(), bits.size())) << ending;
        EXPECT_FALSE(sps.isValid());
        // What was read before the failure stays: 00111 is 6.
        EXPECT_EQ(sps.getNumRefFrames(), 6);
    }
}

TEST(H264Headers, SurviveDamage) {
    const test::Clip clip({.format = "h264", .frames = 4, .bFrames = 2});
    const std::vector<NALU> units = unitsOf(clip.bytes());
    test::Mutator mutator(2);
    for (int round = 0; round < 1000; ++round) {
        Parser parser;
        for (NALU unit : units) {
            const Bytes damaged = mutator.mutate(unit.getBytes());
            // Some units may stay whole, so that a damaged slice can also meet intact sets, and
            // the other way round.
            if (mutator.below(2)) unit.set(damaged.data(), damaged.size(), false);
            parser.read(unit);
            // Called even when the set was refused or has not been read yet, and must cope with
            // both.
            parser.sps.getFrameSize();
        }
    }
}

}  // namespace
}  // namespace quarnel::codecs::h264
