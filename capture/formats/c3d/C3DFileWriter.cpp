/*
 * Exports a source's whole frame range through a temporary writer, the header first and the data
 * only if that succeeded, after noting the precision for GetScale.
 */
#include "capture/formats/c3d/C3DFileWriter.h"

bool VC3DFileWriter::Write(VC3DSource& source, std::ostream& stream, IProgressCallback& progress,
                           int prefixMode) {
    VC3DSource::Frame first = 0, last = 0;
    source.GetFrameRange(first, last);
    VC3DWriter writer(source, stream, first, last, m_ProcessorType, m_FloatingPoint,
                      m_SkipOneFrameEvents, m_PackEvents, prefixMode);
    m_Scale = writer.GetPrecision();
    return writer.WriteHeader() && writer.WriteData(progress);
}
