#pragma once

#include <functional>
#include <limits>
#include <list>
#include <mutex>
#include <optional>
#include <string>

namespace quarnel::strell {

/// The slices that an archive has lost, and that its annotations have yet to follow. A note beside
/// the master file lists them, so that the next server can finish the work of one that was killed.
/// Safe to share between threads; nothing here waits for the database.
class PendingCuts {
public:
    struct Cut {
        std::string slice;
        unsigned long long length = 0;
        /// Of the last annotation action, noted when the actions are about to move. Once they have
        /// moved, none is there.
        std::optional<unsigned long long> lastOffset{};
    };
    /// Gives the length of the slice that it has removed.
    using RemoveSlice = std::function<bool(unsigned long long& length)>;

    /// Takes over the note of a killed server, and deletes the slices that it was about to.
    explicit PendingCuts(const std::string& masterFilename);

    /// Adds the first slice, unless its removal fails. On a full disk it goes without a note.
    bool add(const RemoveSlice& removeFirstSlice);
    /// Adds bytes that somebody else has removed.
    void add(unsigned long long length);

    /// Counts from the next one that the annotations have to follow.
    std::optional<Cut> get(std::size_t index) const;
    /// Where the archive begins once that many have been followed, or all of them. It counts from
    /// a byte that stays the same.
    unsigned long long startAfter(std::size_t cuts) const;
    unsigned long long start() const { return startAfter(std::numeric_limits<std::size_t>::max()); }
    void noteLastOffset(unsigned long long offset);
    /// Done with the next one.
    void finish();
    void clear();

private:
    void write(const Cut& cut) const;
    /// Takes a cut off the note, and deletes that when nothing is left in it.
    void strike(const std::string& slice) const;

    const std::string _masterFilename;
    const std::string _path;
    mutable std::mutex _mutex;
    std::list<Cut> _cuts;
    unsigned long long _finishedLength = 0;
    bool _isAdding = false;
};

}  // namespace quarnel::strell
