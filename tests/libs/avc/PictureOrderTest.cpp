/*
 * Checks that picture order counts rise by two per frame across wraps of the coded numbers, and
 * start again from zero at a picture that drops all references, for the three H.264 count types.
 */
#include "libs/avc/PictureOrder.h"

#include <gtest/gtest.h>

#include "quarnel/codecs/h264/SequenceParameterSet.h"
#include "quarnel/codecs/h264/SliceHeader.h"

namespace quarnel::avc {
namespace {

TEST(PictureOrder, StartsAnewWhereAPictureForgetsAllReferences) {
    for (const int type : {0, 1, 2}) {
        codecs::h264::SequenceParameterSet sequence;
        sequence.setPicOrderCntType(type);
        // Type 1 adds this offset per reference frame, which gives it the same step of two as the
        // others.
        sequence.setOffsetForRefFrame({2});
        const OrderRules rules(sequence);
        PictureOrder order;
        // The numbers wrap after 16.
        const auto countOf = [&](int frame, bool forgets) {
            codecs::h264::SliceHeader slice;
            slice.setFrameNum(frame % 16);
            // These low bits wrap twice as early as the frame number: frame 8 codes 0 but must
            // count 16.
            slice.setPicOrderCntLSB(2 * frame % 16);
            SlicedPicture picture(slice, true, false);
            picture.forgetsReferences = forgets;
            return order.next(picture, rules);
        };
        for (int frame = 0; frame < 20; ++frame) EXPECT_EQ(countOf(frame, false), 2 * frame);
        EXPECT_EQ(countOf(20, true), 0);
        for (int frame = 1; frame < 20; ++frame) EXPECT_EQ(countOf(frame, false), 2 * frame);
    }
}

}  // namespace
}  // namespace quarnel::avc
