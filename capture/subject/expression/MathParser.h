#pragma once

#include <string>

#include "capture/subject/expression/MathFactory.h"

namespace CorePandrelTypesUtils {

/// Parses arithmetic over numbers and names, asking a factory for the meaning of each piece.
///
/// From loosest to tightest: `+` and `-`, `*` and `/`, `^`, a sign. Every operator groups from
/// the left, so 2^3^2 is 64 and -2^2 is 4. A name with unusual characters goes in single quotes.
class VMathParser {
public:
    /// The factory is borrowed.
    explicit VMathParser(IMathFactory* i_pFactory) : m_pFactory(i_pFactory) {}

    /// `o_rMessage` becomes "Parse Succeeded" or "Parse Error at column N: ..."; after an error
    /// `o_rResult` is as it was. The delimiter separates a function's arguments.
    bool Parse(const std::string& i_rExpression, IMathNode& o_rResult, std::string& o_rMessage,
               char i_Delimiter = ',') const;

private:
    IMathFactory* m_pFactory;
};

}  // namespace CorePandrelTypesUtils
