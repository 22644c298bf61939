#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>

#include "core/src/base/files/File.h"
#include "core/src/gis/elevation/ElevationGrid.h"

namespace quarnel::gis {

/// How a family of files stores its big-endian 16-bit samples.
struct TileFormat {
    short voidValue;
    /// A void is sea level, and not a missing height.
    bool voidIsOcean = false;
    /// A record is a meridian from the south, and not a parallel from the west.
    bool recordsAreMeridians = false;
    bool signAndMagnitude = false;
    /// A box may span tiles of different spacings, and what a short file lacks is void.
    bool allowsGaps = false;
    /// Bytes before the first sample, and from a record's last sample to the next one's first.
    unsigned int headerLength = 0;
    unsigned int recordOverhead = 0;
};

/// Where the samples of a tile lie.
struct TileLattice {
    double north;  ///< Of the first row.
    double west;   ///< Of the first column.
    int rows;
    int columns;
    int rowsPerDegree;
    int columnsPerDegree;

    double south() const { return north - (rows - 1.0) / rowsPerDegree; }
    double east() const { return west + (columns - 1.0) / columnsPerDegree; }
};

/// Rows or columns, both ends included.
struct IndexRange {
    int first;
    int last;

    int size() const { return last - first + 1; }
};

/// An open tile. It has no file position, so threads and copies of a model can share it.
struct TileStruct {
    const TileFormat& format;
    TileLattice lattice;
    /// The points that are looked up in this tile.
    GeoBox area;
    files::File file;

    bool isInside(double latitude, double longitude) const {
        return latitude > area.south && latitude < area.north && longitude > area.west &&
               longitude < area.east;
    }

    /// Reads a window with one read for each record, storing its sample (i, j) at
    /// `target[i * rowStep + j * columnStep]`. False if the file lacks some of them.
    bool read(IndexRange rows, IndexRange columns, short* target, std::ptrdiff_t rowStep,
              std::ptrdiff_t columnStep, bool voidAsZero) const;

    std::optional<double> readElevation(double latitude, double longitude, bool interpolated) const;
    /// Of one sample. A void is filled from those around it.
    std::optional<double> readHeight(int row, int column) const;
};

/// Null unless `path` is a readable, regular file.
files::File openTileFile(const std::string& path);

/// The count of bytes that could be read.
std::size_t readAt(const files::File& file, std::size_t offset, std::span<std::byte> bytes);

}  // namespace quarnel::gis
