/*
 * Checks feature tracks, sets of tracks and the statistics over them, partly on small cases worked
 * out by hand and partly by running random operations beside a plain model, a std::map or a
 * union-find, and comparing the two. The helpers build points that differ only in x, and text()
 * turns a track into a string, so that whole tracks can be compared and collected in a multiset.
 * The random generators have fixed seeds, so a failure can be repeated.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <random>
#include <sstream>

#include "libs/tracks/tft_match_identical_points.h"
#include "libs/tracks/tft_track_set_stats.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

std::string text(const auto& value) {
    std::ostringstream stream;
    stream << value;
    return stream.str();
}

tft_point at(float x) {
    return {x, 0};
}

// The frame number serves as x, so two such tracks agree in any frame they share and can be
// merged.
tft_track trackOver(std::initializer_list<int> frames) {
    tft_track track;
    for (const int frame : frames) track.add(frame, at(frame));
    return track;
}

TEST(Track, BehavesAsAMapFromFrameToPoint) {
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        std::map<int, float> expected;
        tft_track track;
        for (int step = 0; step < 12; ++step) {
            // Twelve additions over 14 frames often hit a frame twice; the later point must then
            // replace the earlier one, as in the map.
            const int frame = random() % 14;
            track.add(frame, at(expected[frame] = step));
        }
        std::map<int, float> found;
        for (const auto& [frame, point] : track) found[frame] = point.x;
        ASSERT_EQ(found, expected);
        ASSERT_EQ(track.n_points(), std::ssize(expected));
        // The length runs from the first to the last frame, gaps included.
        ASSERT_EQ(track.length(), expected.rbegin()->first - expected.begin()->first + 1);
        int spans = 0;
        for (int frame = -1; frame < 16; ++frame) {
            ASSERT_EQ(track.has(frame), expected.contains(frame));
            // A span starts at a frame that is held while the one before it is not, so counting
            // the starts counts the spans.
            spans += expected.contains(frame) && !expected.contains(frame - 1);
        }
        ASSERT_EQ(track.n_spans(), spans);
    }
}

TEST(Track, MergesUnlessAFrameDisagrees) {
    tft_track out;
    ASSERT_TRUE(trackOver({1, 2, 3, 4, 9}).merge(trackOver({2, 4, 5, 8, 12}), out));
    EXPECT_EQ(text(out), text(trackOver({1, 2, 3, 4, 5, 8, 9, 12})));
    // Frame 2 holds (2, 0) in one track and (2, 0.5) in the other, so they cannot be one feature.
    EXPECT_FALSE(trackOver({1, 2, 3}).merge(tft_track(2, {2, 0.5}, 7, {}), out));
    EXPECT_FALSE(out.add(-1, {}));
    EXPECT_FALSE(out.add({20, 21}, {at(0)}));
    // The refused merge, the negative frame and the lists of unequal length must all have left out
    // as the first merge made it, with 8 points.
    EXPECT_EQ(out.n_points(), 8);
}

TEST(Track, VisitsChosenFramesAndPrints) {
    const tft_track track = trackOver({3, 4, 5, 8, 9});
    std::vector<int> frames;
    // Of the chosen frames the track holds only 4 and 9; the iterator passes over the others. An
    // iterator made without frames marks the end.
    for (tft_track::frame_iterator it(track, {1, 4, 6, 9, 11}), end(track); it != end; ++it) {
        frames.push_back((*it).frame);
    }
    EXPECT_THAT(frames, ElementsAre(4, 9));
    EXPECT_EQ(text(tft_track(3, {1.5, 2}, 4, {4, 5})),
              "tft_track (min_v,max_v,n_points,n_spans)=(3,4,2,1) \tspans [3,4]\tpoints "
              "(3 1.5,2)(4 4,5)");
}

TEST(IdenticalPoints, AreFoundAmongNearOnes) {
    // The closest float above 1, so that a match by tolerance instead of equality would confuse
    // the two points.
    const float near = std::nextafter(1.0f, 2.0f);
    const std::vector<tft_point> added{at(near), at(1), at(NAN), at(900)};
    const std::vector<tft_point> existing{at(1), at(NAN), at(near)};
    // Pairs give the index in added, then the one in existing. NaN equals nothing, itself
    // included, so it finds no partner.
    EXPECT_THAT(tft_match_identical_points(added, existing), ElementsAre(Pair(1, 0), Pair(0, 2)));
}

TEST(TrackSet, FromShuffledMatchesEqualsAUnionFind) {
    constexpr int kFrames = 9;
    constexpr int kFeatures = 300;
    std::mt19937 random(2);
    std::vector<std::pair<int, int>> pairs;
    // Both orders of two frames occur, so each two frames are matched twice, with the roles
    // exchanged.
    for (int a = 0; a < kFrames; ++a) {
        for (int b = 0; b < kFrames; ++b) {
            if (a != b) pairs.emplace_back(a, b);
        }
    }
    std::ranges::shuffle(pairs, random);

    // A feature has one position everywhere; they come in tens that share a cell of the grid.
    const auto position = [](int feature) { return at(feature / 10 * 30 + feature % 10 / 1024.f); };
    // A node is one feature in one frame, numbered feature * kFrames + frame; division and
    // remainder by kFrames recover the two below.
    std::vector<int> parents(kFeatures * kFrames);
    std::iota(parents.begin(), parents.end(), 0);
    const auto root = [&](int node) {
        while (parents[node] != node) node = parents[node];
        return node;
    };
    tft_track_set set;
    for (const auto& [a, b] : pairs) {
        std::vector<tft_point> points;
        for (int feature = 0; feature < kFeatures; ++feature) {
            if (random() % 10 != 0) continue;
            points.push_back(position(feature));
            // Joins the feature's nodes in both frames, which is what a match says about tracks.
            parents[root(feature * kFrames + a)] = root(feature * kFrames + b);
        }
        // The same shuffled list goes in for both frames, so equal indices still name the same
        // feature.
        std::ranges::shuffle(points, random);
        ASSERT_TRUE(set.add_matches(a, points, b, points));
    }

    std::map<int, tft_track> components;
    for (int node = 0; node < std::ssize(parents); ++node) {
        components[root(node)].add(node % kFrames, position(node / kFrames));
    }
    std::multiset<std::string> expected;
    for (const auto& [node, track] : components) {
        // A node that was never matched forms a component of one point, and the set has not seen
        // it.
        if (track.n_points() > 1) expected.insert(text(track));
    }
    // Taken before the clean-up: a match makes tracks of at least two points, so clean_up(2) may
    // close gaps between ids but must not drop a point.
    const int points = set.n_points();
    set.clean_up(2);
    std::multiset<std::string> found;
    for (int id = 0; id < set.n_tracks(); ++id) found.insert(text(set.track(id)));
    EXPECT_EQ(found, expected);
    EXPECT_EQ(set.n_points(), points);
}

TEST(TrackSet, FollowsAnIdThatWasFreedInTheSameCall) {
    tft_track_set set;
    set.add_track({0, at(10), 1, at(11)});
    set.add_track({2, at(22), 3, at(23)});
    set.add_track({1, at(31), 2, at(32)});
    // Track 2 disagrees with track 0; a new track takes an id; track 2 is named again.
    EXPECT_FALSE(set.add_matches(1, {at(11), at(41), at(31)}, 2, {at(32), at(42), at(52)}));
    // The first match links tracks 0 and 2, which differ in frame 1, so both are dropped. The new
    // track then takes the lowest free id, 0. The third match names a point of the dropped track 2
    // and adds nothing, which leaves the new track and track 1.
    EXPECT_EQ(text(set.track(0)), text(tft_track(1, at(41), 2, at(42))));
    EXPECT_EQ(set.n_tracks(), 2);

    // The same after a merge that succeeds, which needs the track's own point again.
    set = {};
    set.add_track({0, at(10), 1, at(11)});
    set.add_track({1, at(11), 2, at(22)});
    EXPECT_TRUE(set.add_matches(1, {at(11), at(41), at(11)}, 2, {at(22), at(42), at(52)}));
    // Merging 0 and 1 keeps id 0 and frees id 1, which the second match takes. The third finds its
    // point in track 0 and replaces 22 by 52 in frame 2, so 3 + 2 = 5 points remain.
    EXPECT_EQ(text(set.track(0)), text(tft_track(0, at(10), 1, at(11), 2, at(52))));
    EXPECT_EQ(text(set.track(1)), text(tft_track(1, at(41), 2, at(42))));
    EXPECT_EQ(set.n_points(), 5);

    // Refused in turn: lists of unequal length, a negative frame, and a frame matched with itself.
    EXPECT_FALSE(set.add_matches(1, {at(1)}, 2, {}));
    EXPECT_FALSE(set.add_matches(-1, {at(1)}, 2, {at(2)}));
    EXPECT_FALSE(set.add_matches(1, {at(11)}, 1, {at(12)}));
}

TEST(TrackSet, KeepsItsFrameIndex) {
    tft_track_set set;
    for (const auto& track : {trackOver({1}), trackOver({2, 3, 5}), trackOver({3, 4, 5, 6})}) {
        set.add_track(track);
    }
    EXPECT_THAT(set.tracks_in_frames(3, 5), ElementsAre(1, 2));
    EXPECT_THAT(set.tracks_in_frames(3, 4, 5), ElementsAre(2));
    // Track 1 skips frame 4, so it leaves after 3 and enters at 5, although it neither ends at 3
    // nor starts at 5.
    EXPECT_THAT(set.tracks_leaving_after(3), ElementsAre(1));
    EXPECT_THAT(set.tracks_entering_at(5), ElementsAre(1));
    EXPECT_THAT(set.tracks_ending_at(3), IsEmpty());
    EXPECT_THAT(set.tracks_starting_at(3), ElementsAre(2));
    EXPECT_THAT(set.tracks_in_frame(7), IsEmpty());

    // Drops track 0, which has a single point, and renumbers tracks 1 and 2 as 0 and 1; the first
    // frame moves from 1 to 2.
    set.clean_up(2);
    EXPECT_EQ(set.min_v(), 2);
    EXPECT_THAT(set.tracks_in_frame(6), ElementsAre(1));
    EXPECT_EQ(set.add_track(trackOver({4})), 2u);
    set.remove_track(1);
    set.remove_track(0);
    EXPECT_EQ(text(set), "tft_track_set (min_v,max_v,n_tracks,n_points)=(4,4,1,1)\n" +
                             text(trackOver({4})) + '\n');
    set.remove_track(2);
    // An emptied set has no frames, which -1 stands for, and its ids begin at 0 again.
    EXPECT_EQ(std::pair(set.min_v(), set.max_v()), std::pair(-1, -1));
    EXPECT_EQ(set.add_track(trackOver({0})), 0u);
}

TEST(TrackSet, BehavesAsAMapFromIdToTrack) {
    std::mt19937 random(3);
    for (int round = 0; round < 40; ++round) {
        // Few positions, so that tracks often share a point; frames far apart take no memory.
        const auto randomPoint = [&] { return at(random() % 3); };
        // The largest frame, 11 * 150,000,000 = 1,650,000,000, still fits an int.
        const auto randomFrame = [&] { return static_cast<int>(random() % 12) * 150'000'000; };
        std::map<unsigned, std::map<int, tft_point>> model;
        tft_track_set set;
        for (int step = 0; step < 300; ++step) {
            const unsigned i = random() % 40;
            const unsigned j = random() % 40;
            const int action = random() % 10;
            if (action < 6) {
                tft_track track;
                std::map<int, tft_point> points;
                // Adds 1 to 10 points; a frame drawn again replaces its point in both the track
                // and the model.
                for (unsigned k = 0; k <= i / 4; ++k) {
                    const int frame = randomFrame();
                    track.add(frame, points[frame] = randomPoint());
                }
                // A new track must take the lowest free id, which the model finds by counting up.
                unsigned id = 0;
                while (model.contains(id)) ++id;
                ASSERT_EQ(set.add_track(track), id);
                model[id] = points;
            } else if (action < 8) {
                // The id may be absent; removal must then change nothing, as with the map's
                // erase().
                set.remove_track(i);
                model.erase(i);
            } else if (step % 50 != 0 && i != j && model.contains(i) && model.contains(j)) {
                std::map<int, tft_point> merged = model[i];
                // insert() keeps what is there, so in shared frames merged holds the points of i,
                // and the tracks agree if those of j are the same.
                merged.insert(model[j].begin(), model[j].end());
                const bool agree = std::ranges::all_of(
                    model[j], [&](const auto& seen) { return merged[seen.first] == seen.second; });
                ASSERT_EQ(set.merge_tracks(i, j), agree);
                // Both tracks go in either case. Only a merge that succeeds puts one back, under
                // the smaller id.
                model.erase(i);
                model.erase(j);
                if (agree) model[std::min(i, j)] = merged;
            } else if (step % 50 == 0) {
                set.clean_up(3);
                std::map<unsigned, std::map<int, tft_point>> kept;
                for (const auto& [id, points] : model) {
                    // The current size serves as the next id, so the survivors are numbered from 0
                    // in their old order.
                    if (points.size() >= 3) kept.emplace(kept.size(), points);
                }
                model = kept;
            }

            const int frame = randomFrame();
            std::vector<unsigned> present;
            int observations = 0;
            for (const auto& [id, points] : model) {
                if (points.contains(frame)) present.push_back(id);
                observations += std::ssize(points);
                std::map<int, tft_point> found;
                for (const auto& seen : set.track(id)) found[seen.frame] = seen.point;
                ASSERT_EQ(found, points);
            }
            ASSERT_EQ(set.tracks_in_frame(frame), present);
            ASSERT_EQ(set.n_tracks(), std::ssize(model));
            ASSERT_EQ(set.n_points(), observations);
        }
    }
}

TEST(TrackSet, MakesOneTrackOfRepeatedMatches) {
    tft_track_set set;
    EXPECT_TRUE(set.add_matches(0, {at(1), at(1)}, 1, {at(2), at(2)}));
    // The same match repeated, within one call or with its frames exchanged, must extend the
    // existing track and not start another.
    EXPECT_TRUE(set.add_matches(1, {at(2), at(2)}, 0, {at(1), at(1)}));
    EXPECT_EQ(set.n_tracks(), 1);
}

TEST(TrackSetStats, FindTheWeakestWindow) {
    tft_track_set set;
    // Without tracks there is no weakest window, so the minimum keeps the largest float.
    EXPECT_EQ(tft_track_set_collect_stats(set).min_continuity, std::numeric_limits<float>::max());
    for (const int frame : {0, 5}) {
        set.add_track(trackOver({frame}));
        EXPECT_EQ(tft_track_set_collect_stats(set).mean_points_per_track, 1);
    }

    set = {};
    for (const auto& track : {trackOver({0, 1, 2, 3, 4}), trackOver({0, 1}), trackOver({2, 4})}) {
        set.add_track(track);
    }
    const tft_track_set_stats stats = tft_track_set_collect_stats(set);
    // Frames 0 to 4 hold 2, 2, 2, 1 and 2 tracks, 9 in all. The third track skips frame 3 and so
    // has two spans, which makes 4 spans over 3 tracks.
    EXPECT_FLOAT_EQ(stats.mean_tracks_per_frame, 9 / 5.f);
    EXPECT_EQ(stats.median_tracks_per_frame, 2);
    EXPECT_EQ(stats.median_points_per_track, 2);
    EXPECT_FLOAT_EQ(stats.mean_spans_per_track, 4 / 3.f);
    EXPECT_FLOAT_EQ(stats.fraction_5_to_9, 1 / 3.f);
    EXPECT_FLOAT_EQ(stats.min_continuity, 1 / 1.5f);
    // Only the first track crosses from frame 1 to 2: the second ends at 1 and the third starts at
    // 2.
    EXPECT_EQ(std::pair(stats.weakest_first_frame, stats.weakest_last_frame), std::pair(1, 2));
}

TEST(TrackSetStats, TellABreakFromFramesThatTracksSkip) {
    // With 6 the second track follows at once; larger values leave frames between the two that no
    // track covers.
    for (const int next : {6, 7, 8, 9, 60}) {
        SCOPED_TRACE(next);
        const tft_track before = trackOver({0, 1, 2, 3, 4, 5});
        const tft_track after = trackOver({next, next + 1, next + 2, next + 3, next + 4});
        tft_track both;
        ASSERT_TRUE(before.merge(after, both));

        tft_track_set set;
        for (const tft_track& track : {before, after}) set.add_track(track);
        const tft_track_set_stats broken = tft_track_set_collect_stats(set);
        EXPECT_EQ(broken.min_tracks_per_frame, next == 6 ? 1 : 0);
        // The tracks have 6 + 5 points, and the frames run from 0 to next + 4.
        EXPECT_FLOAT_EQ(broken.mean_tracks_per_frame, 11.f / (next + 5));
        EXPECT_EQ(broken.min_continuity, 0);
        // The weakest window has to enclose the break, from frame 5 at the latest to next at the
        // earliest.
        EXPECT_LE(broken.weakest_first_frame, 5);
        EXPECT_GE(broken.weakest_last_frame, next);

        set = {};
        set.add_track(both);
        // The same points in a single track span the gap, so the skipped frames must not count as
        // a break.
        EXPECT_GE(tft_track_set_collect_stats(set).min_continuity, 1);
    }
}

}  // namespace
