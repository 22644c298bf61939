/*
 * Turns the source's descriptions and the file's settings into parameter groups in a store.
 * BuildC3DGroups runs the methods of VBuilder one after another; they gather items from the
 * source, split them into columns and hand these to VGroup, which works out the shape of each
 * array and fills it. Labels of points and derived quantities come from the layout, so that they
 * agree with the records. Events needs the labels that EventContexts returns, and ExtraParameters
 * comes last, when the other groups are already in the store.
 */
#include "capture/formats/c3d/C3DGroups.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>
#include <sstream>

namespace {

using Strings = std::vector<std::string>;
using Labels = VC3DLayout::Labels;

// The largest array dimension, because C3D stores a dimension in one byte. Point labels beyond it
// continue in further parameters, while events beyond it are left out.
constexpr std::size_t kMostRows = 255;
// In bytes. Shortened cuts point labels to this width, and WarnOfCuts reports those that exceed
// it.
constexpr int kLabelWidth = 30;

// Going through std::size lets it take plain arrays such as kStandards too. The int result can be
// compared with signed indices.
int Count(const auto& items) {
    return static_cast<int>(std::size(items));
}

/// One member of each of the items.
template <class Items, class Member>
auto Column(const Items& items, Member member) {
    // The element type comes from an unevaluated expression, so items[0] is not accessed and an
    // empty list gives an empty column.
    std::vector<std::remove_cvref_t<decltype(std::invoke(member, items[0]))>> column;
    for (const auto& item : items) column.push_back(std::invoke(member, item));
    return column;
}

/// Adds undescribed parameters to one group. An array holds its values in rows of the given shape.
class VGroup {
public:
    VGroup(VPRMStore& store, const char* name) : m_Group(store.GetOrCreateGroup(name)) {}

    void Bool(const char* name, bool value) { m_Group.SetBool(name, "", value); }
    void Integer(const char* name, int value) { m_Group.SetInt16(name, "", value); }
    void Float(const char* name, float value) { m_Group.SetFloat(name, "", value); }
    void Text(const char* name, const std::string& text) { m_Group.SetString(name, "", text); }

    void Bools(const char* name, const std::vector<bool>& values) {
        Fill(Array(name, EPRMByte, {}, Count(values)), &VPRMParameter::SetBool, values);
    }
    void Integers(const char* name, const std::vector<int>& values, VPRMDimensions row = {}) {
        Fill(Array(name, EPRMInt16, row, Count(values)), &VPRMParameter::SetInt16, values);
    }
    void Floats(const std::string& name, const std::vector<float>& values,
                VPRMDimensions row = {}) {
        Fill(Array(name, EPRMFloat, row, Count(values)), &VPRMParameter::SetFloat, values);
    }
    // The first entry of the row is the width in characters, and each character counts as an
    // element. Three names of width 32 make 96 elements and so the shape {32, 3}.
    void Texts(const std::string& name, const Strings& texts, VPRMDimensions row) {
        Fill(Array(name, EPRMChar, row, Count(texts) * row[0]), &VPRMParameter::SetString, texts);
    }

private:
    // The last dimension is the number of rows, derived from the element count: 24 corner values
    // in rows of {3, 4} give {3, 4, 2}. Without a row shape the product is 1, so the array has its
    // length as the single dimension. The dimensions of a row must not be 0, as they divide the
    // count.
    VPRMParameter& Array(const std::string& name, int type, VPRMDimensions shape, int elements) {
        shape.push_back(elements / std::reduce(shape.begin(), shape.end(), 1, std::multiplies()));
        return m_Group.GetOrCreateParameter(name, "", type, shape);
    }

    static void Fill(VPRMParameter& parameter, auto set, const auto& values) {
        // The index runs on across the rows. For texts it counts whole strings, not characters.
        for (int index = 0; index < Count(values); ++index) (parameter.*set)(values[index], index);
    }

    VPRMGroup& m_Group;
};

/// Cuts the labels to their width. One that then equals another ends in a number instead.
Strings Shortened(Strings labels) {
    // Holds the full labels from the start, so that a cut label also avoids those that come later
    // in the list.
    std::set<std::string> taken(labels.begin(), labels.end());
    for (std::string& label : labels) {
        // Labels that fit stay as they are, even when two of them are equal.
        if (Count(label) <= kLabelWidth) continue;
        std::string shorter = CutToWidth(label, kLabelWidth);
        // The insertion both tests a candidate and reserves it. Three long labels that share their
        // first 30 bytes become the plain cut, then up to 28 bytes with ~2, then up to 28 bytes
        // with ~3.
        for (int number = 2; !taken.insert(shorter).second; ++number) {
            const std::string ending = '~' + std::to_string(number);
            shorter = CutToWidth(label, kLabelWidth - ending.size()) + ending;
        }
        label = shorter;
    }
    return labels;
}

// Integer parameters have 16 bits, so a frame number takes two of them, the low word first: 70000
// gives 4464 and 1.
std::vector<int> LowAndHighWord(std::uint32_t value) {
    return {static_cast<int>(value & 0xFFFF), static_cast<int>(value >> 16)};
}

/// The pairs of force and moment, with a suffix on their labels, and then the single quantities.
Labels WithPairs(Labels pairs, const char* suffix, const Labels& singles) {
    // The pairs are a copy, so the layout's own labels stay without a suffix and GetRecordLabels
    // can add its own.
    for (VC3DLabelInfo& pair : pairs) pair.m_Label += suffix;
    pairs.insert(pairs.end(), singles.begin(), singles.end());
    return pairs;
}

// Borrows its four inputs, which must outlive it, and derives three lists from them on
// construction. The order of declaration matters: members are initialised in that order, and the
// lists read the source and the layout through the references above them.
struct VBuilder {
    VPRMStore& m_Store;
    VC3DSource& m_Source;
    const VC3DLayout& m_Layout;
    const VC3DFileSettings& m_File;
    const Strings m_Subjects =
        Gather(m_Source, m_Source.GetSubjectCount(), &VC3DSource::GetSubjectName);
    // The forces of the pairs precede the single forces here, whereas the point records alternate
    // the force and the moment of each pair.
    const Labels m_Forces = WithPairs(m_Layout.m_ForceMoments, "Force", m_Layout.m_Forces);
    const Labels m_Moments = WithPairs(m_Layout.m_ForceMoments, "Moment", m_Layout.m_Moments);

    void Trial() {
        VGroup group(m_Store, "TRIAL");
        group.Integers("ACTUAL_START_FIELD", LowAndHighWord(m_File.m_FirstFrame));
        group.Integers("ACTUAL_END_FIELD", LowAndHighWord(m_File.m_LastFrame));
        group.Float("CAMERA_RATE", m_Source.GetFrameRate());
        int x = 0, y = 0, z = 0;
        m_Source.GetAxisDirections(x, y, z);
        group.Integer("X_DIRECTION", x);
        group.Integer("Y_DIRECTION", y);
        group.Integer("Z_DIRECTION", z);
    }

    void Subjects() {
        // A copy, because m_Subjects has to stay complete: labels refer to a subject by its index
        // in the source.
        Strings names = m_Subjects;
        Strings markerSets = Gather(m_Source, names.size(), &VC3DSource::GetSubjectMarkerSet);
        for (int subject = 0; subject < Count(names); ++subject) {
            if (!m_Source.IsSubjectUnlisted(subject)) continue;
            // Both lists lose the same entry, so that names and marker sets stay paired. From here
            // on their positions may differ from the source's indices.
            names.erase(names.begin() + subject);
            markerSets.erase(markerSets.begin() + subject);
            break;  // Only the first is left out.
        }
        // Without a listed subject the group is not created at all.
        if (names.empty()) return;

        VGroup group(m_Store, "SUBJECTS");
        group.Integer("USED", Count(names));
        group.Integer("IS_STATIC", m_Source.IsStatic());
        group.Integer("USES_PREFIXES", m_File.m_UsePrefixes);
        group.Texts("NAMES", names, {32});
        // The plain names are already stored, so the list can be reused. The colon matches what
        // Prefixed puts between subject and label.
        for (std::string& name : names) name += ':';
        if (m_File.m_UsePrefixes) group.Texts("LABEL_PREFIXES", names, {32});
        group.Texts("MARKER_SETS", markerSets, {32});
    }

    void Point() {
        const Labels labels = m_Layout.GetRecordLabels();
        const auto movies = Gather(m_Source, m_Source.GetMovieCount(), &VC3DSource::GetMovie);
        VGroup group(m_Store, "POINT");
        // Counts one label for each point record, derived quantities included. The cap is the
        // largest number that an unsigned 16-bit word can hold.
        group.Integer("USED", std::min(Count(labels), UINT16_MAX));
        group.Integer("FRAMES", m_File.m_HeaderFrameCount);
        // The data follows the parameter section, whose length is not settled while groups are
        // still being added.
        group.Integer("DATA_START", 0);
        group.Float("SCALE", m_File.m_Scale);
        group.Float("RATE", m_Source.GetFrameRate());
        group.Floats("MOVIE_DELAY", Column(movies, &VC3DMovie::m_Delay));
        group.Texts("MOVIE_ID", Column(movies, &VC3DMovie::m_Id), {32});
        group.Text("X_SCREEN", "+X");
        group.Text("Y_SCREEN", "+Z");
        PointUnits(group);
        PointLabels(group, labels);
        DerivedQuantities(group);
    }

    void PointUnits(VGroup& group) {
        const auto add = [&](const char* name, auto get) {
            std::string units;
            (m_Source.*get)(units);
            group.Text(name, units);
        };
        // These units are written in any case, the others only when the layout has labels of their
        // kind. Force and moment are tested on the lists that include the pairs, so pairs alone
        // bring in both units.
        add("UNITS", &VC3DSource::GetPointUnits);
        if (!m_Layout.m_Angles.empty()) add("ANGLE_UNITS", &VC3DSource::GetAngleUnits);
        if (!m_Forces.empty()) add("FORCE_UNITS", &VC3DSource::GetForceUnits);
        if (!m_Moments.empty()) add("MOMENT_UNITS", &VC3DSource::GetMomentUnits);
        if (!m_Layout.m_Powers.empty()) add("POWER_UNITS", &VC3DSource::GetPowerUnits);
        if (!m_Layout.m_Scalars.empty()) add("SCALAR_UNITS", &VC3DSource::GetScalarUnits);
    }

    // Splits the labels into blocks of up to 255 rows: 600 labels give 255 in LABELS, 255 in
    // LABELS2 and 90 in LABELS3. Shortening sees the complete list first, so a cut label also
    // differs from those in other blocks. Without labels neither parameter is made.
    void PointLabels(VGroup& group, const Labels& labels) {
        const Strings names = Prefixed(labels);
        const Strings written = Shortened(names);
        // Checks the names from before the cut, since the shortened ones would no longer exceed
        // the width.
        WarnOfCuts(names, kLabelWidth);
        for (std::size_t first = 0; first < labels.size(); first += kMostRows) {
            const std::size_t rows = std::min(kMostRows, labels.size() - first);
            // The first block has no number and the second, which starts at 255, gets 255 / 255 +
            // 1 = 2.
            const std::string number = first ? std::to_string(first / kMostRows + 1) : "";
            const auto begin = written.begin() + first;
            group.Texts("LABELS" + number, {begin, begin + rows}, {kLabelWidth});
            // Covers the same rows as the labels, so that a label and its description share both
            // the suffix and the row.
            WarnedTexts(
                group, "DESCRIPTIONS" + number,
                Column(std::span(labels).subspan(first, rows), &VC3DLabelInfo::m_Description), 100);
        }
    }

    // Writes a list of labels for each kind that has any, then a list of components for each user
    // output. Along the way it collects two texts for each type, which TYPE_GROUPS stores at the
    // end.
    void DerivedQuantities(VGroup& group) {
        const struct {
            const Labels& m_Labels;
            const char *m_Parameter, *m_TypeGroup, *m_Type;
        } kinds[] = {
            {m_Layout.m_Angles, "ANGLES", "ANGLES", "ANGLE"},
            {m_Forces, "FORCES", "FORCES", "FORCE"},
            {m_Moments, "MOMENTS", "MOMENTS", "MOMENT"},
            {m_Layout.m_Powers, "POWERS", "POWERS", "POWER"},
            {m_Layout.m_Scalars, "SCALARS", "SCALARS", "SCALAR"},
            {m_Layout.m_ModeledMarkers, "MODELED_MARKERS", "MODELEDMARKERS", "MODELEDMARKER"},
            {m_Layout.m_UserOutputs, "USERMOS", "USERMOS", "USERMO"},
        };
        Strings types;
        for (const auto& kind : kinds) {
            if (kind.m_Labels.empty()) continue;
            WarnedTexts(group, kind.m_Parameter, Prefixed(kind.m_Labels), kLabelWidth);
            types.insert(types.end(), {kind.m_TypeGroup, kind.m_Type});
        }
        // The counter gives the source's index of the output, which works because Prefixed keeps
        // the order of the labels.
        for (VC3DSource::Index output = 0;
             const std::string& label : Prefixed(m_Layout.m_UserOutputs)) {
            Strings components;
            m_Source.GetUserOutputComponents(output++, components);
            WarnedTexts(group, label, components, kLabelWidth);
            // A user output serves as both type group and type, under the same prefixed label that
            // names its parameter.
            types.insert(types.end(), 2, label);
        }
        // The row shape takes two texts for each type, so the list must have an even length.
        // Angles and powers alone give four texts and the shape {20, 2, 2}.
        if (!types.empty()) group.Texts("TYPE_GROUPS", types, {20, 2});
    }

    // With prefixes on, a label LKNE of a listed subject named Walker becomes Walker:LKNE. With
    // the subject index -1 it stays LKNE.
    Strings Prefixed(std::span<const VC3DLabelInfo> labels) {
        return Column(labels, [this](const VC3DLabelInfo& info) {
            // The index is checked against the list before the source is asked about the subject,
            // so the source gets no index outside its own count.
            const bool hasPrefix = m_File.m_UsePrefixes && info.m_Subject >= 0 &&
                                   info.m_Subject < Count(m_Subjects) &&
                                   !m_Source.IsSubjectUnlisted(info.m_Subject);
            return hasPrefix ? m_Subjects[info.m_Subject] + ':' + info.m_Label : info.m_Label;
        });
    }

    // Only reports the long texts; they are passed on to the store at full length.
    void WarnedTexts(VGroup& group, const std::string& name, const Strings& texts, int width) {
        WarnOfCuts(texts, width);
        group.Texts(name, texts, {width});
    }

    void WarnOfCuts(const Strings& texts, int width) {
        for (const std::string& text : texts) {
            // A text of exactly the given width fits. The length is in bytes, so a character of
            // several bytes counts more than once.
            if (Count(text) <= width) continue;
            m_Source.OnLabelTruncated("The label '" + text +
                                      "' has been truncated for C3D compatability.");
        }
    }

    // Puts the six channels of each force plate first and the remaining channels after them.
    // ForcePlatform numbers the plates' channels by this order, so the two must change together.
    void Analog() {
        std::vector<VC3DAnalogChannel> channels;
        for (const VC3DForcePlate& plate : m_Layout.m_ForcePlates) {
            channels.insert(channels.end(), plate.m_Channels.begin(), plate.m_Channels.end());
        }
        channels.insert(channels.end(), m_Layout.m_Channels.begin(), m_Layout.m_Channels.end());

        VGroup group(m_Store, "ANALOG");
        group.Float("GEN_SCALE", m_Layout.m_Analog.m_GenScale);
        // The rate of samples, not frames: 100 frames per second with 10 samples each give 1000.
        group.Float("RATE", m_Source.GetFrameRate() * m_Layout.m_Analog.m_SamplesPerFrame);
        group.Integer("USED", Count(channels));
        group.Integers("GAIN", Column(channels, &VC3DAnalogChannel::m_Gain));
        group.Floats("SCALE", Column(channels, &VC3DAnalogChannel::m_Scale));
        group.Integers("OFFSET", Column(channels, &VC3DAnalogChannel::m_Offset));
        group.Texts("UNITS", Column(channels, &VC3DAnalogChannel::m_Units), {8});
        group.Texts("LABELS", Column(channels, &VC3DAnalogChannel::m_Label), {16});
        group.Texts("DESCRIPTIONS", Column(channels, &VC3DAnalogChannel::m_Description), {100});
    }

    void ForcePlatform() {
        const auto& plates = m_Layout.m_ForcePlates;
        std::vector<float> corners, origins;
        for (const VC3DForcePlate& plate : plates) {
            // Adds twelve values for each plate, corner by corner, as the row shape {3, 4} below
            // expects.
            for (const auto& corner : plate.m_Corners) {
                corners.insert(corners.end(), corner.begin(), corner.end());
            }
            origins.insert(origins.end(), plate.m_Origin.begin(), plate.m_Origin.end());
        }
        // Channel numbers start at 1: the first plate has 1 to 6 and the second 7 to 12, in the
        // order in which Analog lists them.
        std::vector<int> channels(6 * plates.size());
        std::iota(channels.begin(), channels.end(), 1);

        VGroup group(m_Store, "FORCE_PLATFORM");
        group.Integer("USED", Count(plates));
        group.Integers("ZERO", {1, 0});
        group.Integers("TYPE", Column(plates, &VC3DForcePlate::m_Type));
        group.Floats("CORNERS", corners, {3, 4});
        group.Floats("ORIGIN", origins, {3});
        group.Integers("CHANNEL", channels, {6});
    }

    void Timecode() {
        // Indexed by the value of m_Standard, so the order must follow the numbering in VTimecode.
        // Two values share the name NTSC; DROP_FRAMES marks the drop-frame form.
        constexpr const char* kStandards[] = {"PAL", "NTSC", "NTSC", "FILM"};
        VTimecode start;
        if (!m_Source.GetTimecode(start)) return;
        // A standard outside the table is written as an empty text instead of being used as an
        // index.
        const bool isKnown = start.m_Standard >= 0 && start.m_Standard < Count(kStandards);

        VGroup group(m_Store, "TIMECODE");
        group.Bool("DROP_FRAMES", start.m_Standard == VTimecode::ETimecodeNTSCDrop);
        group.Text("STANDARD", isKnown ? kStandards[start.m_Standard] : "");
        group.Integer("USED", 1);
        // The source's timecode is that of the first frame, so this is the frame number that goes
        // with it.
        group.Integers("FIELD_NUMBERS", LowAndHighWord(m_File.m_FirstFrame), {2});
        group.Integers("TIMECODES",
                       {start.m_Hours, start.m_Minutes, start.m_Seconds, start.m_Frames}, {4});
        group.Integers("OFFSETS", {start.m_Subframe}, {1});
        group.Integers("SUBFRAMESPERFRAME", {start.m_SubframesPerFrame}, {1});
    }

    /// Gives the contexts' labels.
    Strings EventContexts() {
        const auto contexts =
            Gather(m_Source, m_Source.GetEventContextCount(), &VC3DSource::GetEventContext);
        const Strings labels = Column(contexts, &VC3DEventContext::m_Label);
        std::vector<int> colours;
        for (const VColourRGBA& colour : Column(contexts, &VC3DEventContext::m_Colour)) {
            // Alpha is dropped, which leaves the three values that make a row of COLOURS.
            colours.insert(colours.end(), {colour.m_Red, colour.m_Green, colour.m_Blue});
        }

        VGroup group(m_Store, "EVENT_CONTEXT");
        group.Integer("USED", Count(contexts));
        group.Integers("ICON_IDS", Column(contexts, &VC3DEventContext::m_IconId));
        group.Texts("LABELS", labels, {16});
        group.Texts("DESCRIPTIONS", Column(contexts, &VC3DEventContext::m_Description), {32});
        group.Integers("COLOURS", colours, {3});
        // In the source's order, because events refer to their context by its index there.
        return labels;
    }

    void Events(const Strings& contexts) {
        const std::size_t count = m_Source.GetEventCount();
        if (count > kMostRows) {
            m_Source.OnEventsTruncated("The number of events (" + std::to_string(count) +
                                       ") exceeds the C3D limit of " + std::to_string(kMostRows));
        }
        // Keeps the first 255 events in the source's order, which need not be the order of time.
        const auto events = Gather(m_Source, std::min(count, kMostRows), &VC3DSource::GetEvent);
        Strings eventContexts;
        std::vector<float> times;
        for (const VC3DEvent& event : events) {
            // The conversion turns a negative index into a huge number, so the single comparison
            // below rejects it along with one past the end.
            const std::size_t context = event.m_ContextIndex;
            eventContexts.push_back(context < contexts.size() ? contexts[context] : "");
            // Each time is stored as minutes and seconds: 75.5 s gives 1 and 15.5. Rounding down
            // keeps the seconds from going negative, so -10 s gives -1 and 50.
            const double minutes = std::floor(event.m_Time / 60);
            times.push_back(minutes);
            times.push_back(event.m_Time - 60 * minutes);
        }

        VGroup group(m_Store, "EVENT");
        group.Integer("USED", Count(events));
        group.Texts("CONTEXTS", eventContexts, {16});
        group.Integers("ICON_IDS", Column(events, &VC3DEvent::m_IconId));
        group.Texts("LABELS", Column(events, &VC3DEvent::m_Label), {32});
        group.Texts("DESCRIPTIONS", Column(events, &VC3DEvent::m_Description), {80});
        group.Texts("SUBJECTS", Column(events, &VC3DEvent::m_Subject), {32});
        group.Floats("TIMES", times, {2});
        group.Bools("GENERIC_FLAGS", Column(events, &VC3DEvent::m_GenericFlag));
    }

    void Manufacturer() {
        std::string company, software, version;
        // Without these details the group is left out, rather than written with empty texts.
        if (!m_Source.GetManufacturer(company, software, version)) return;
        VGroup group(m_Store, "MANUFACTURER");
        group.Text("COMPANY", company);
        group.Text("SOFTWARE", software);
        group.Text("VERSION_LABEL", version);
    }

    // The group is made even when there are no values; USED is then 0 and the arrays have no rows.
    void Analysis() {
        const auto values =
            Gather(m_Source, m_Source.GetAnalysisCount(), &VC3DSource::GetAnalysisValue);
        VGroup group(m_Store, "ANALYSIS");
        group.Integer("USED", Count(values));
        group.Texts("NAMES", Column(values, &VC3DAnalysisValue::m_Name), {32});
        group.Texts("DESCRIPTIONS", Column(values, &VC3DAnalysisValue::m_Description), {80});
        group.Texts("SUBJECTS", Column(values, &VC3DAnalysisValue::m_Subject), {32});
        group.Texts("CONTEXTS", Column(values, &VC3DAnalysisValue::m_Context), {16});
        group.Texts("UNITS", Column(values, &VC3DAnalysisValue::m_Units), {32});
        group.Floats("VALUES", Column(values, &VC3DAnalysisValue::m_Value));
    }

    void Processing() {
        const VC3DSource::Index count = m_Source.GetProcessingCount();
        for (VC3DSource::Index index = 0; index < count; ++index) {
            std::string name;
            float value = 0;
            m_Source.GetProcessingValue(index, name, value);
            // Each value becomes a parameter of its own, an array of one under the name the source
            // gives. As the group is opened inside the loop, it is not created here when there are
            // no values.
            VGroup(m_Store, "PROCESSING").Floats(name, {value});
        }
    }

    void ExtraParameters() {
        std::vector<std::uint8_t> records;
        if (!m_Source.GetExtraParameters(records)) return;
        // The added zero byte stands where the name length of a next record would be, which in C3D
        // marks the end of the records.
        std::istringstream in(std::string(records.begin(), records.end()) + '\0');
        m_Store.ReadRecords(in);
        // The records bring group ids of their own, so the renumbering waits until they have been
        // read.
        m_Store.RenumberGroups();
    }
};

}  // namespace

void BuildC3DGroups(VPRMStore& store, VC3DSource& source, const VC3DLayout& layout,
                    const VC3DFileSettings& file) {
    VBuilder build{store, source, layout, file};
    build.Trial();
    build.Subjects();
    build.Point();
    build.Analog();
    build.ForcePlatform();
    build.Timecode();
    // The argument is evaluated first, so EVENT_CONTEXT is built before EVENT.
    build.Events(build.EventContexts());
    build.Manufacturer();
    build.Analysis();
    build.Processing();
    build.ExtraParameters();
}
