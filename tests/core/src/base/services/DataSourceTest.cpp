/*
 * Checks what a data source does with bound values when its class offers no support for them. The
 * minimal source overrides just the functions it needs to be created, so the call with values ends
 * in the base class, which returns no result and sets the error.
 */
#include "quarnel/base/DataSource.h"

#include <gtest/gtest.h>

namespace quarnel {
namespace {

/// Has what every source must have, and knows no bound values.
struct PlainSource : DataSource {
    bool isInitialized() const override { return true; }
    bool initialize(const std::string&, const std::string&, const std::string&) override {
        return true;
    }
    bool connect(unsigned int&) override { return true; }
    bool disconnect(unsigned int) override { return true; }
    ResultSet* execute(ErrorEnum&, unsigned int, const std::string&) override { return nullptr; }
    ResultSet* execute(unsigned int, const std::string&) override { return nullptr; }
    DBMSTypeEnum getDBMSType() override { return UNKNOWN_DBMS; }
    std::string getDBMSVersion() override { return {}; }
};

TEST(DataSource, RefusesBoundValuesUnlessItIsMadeForThem) {
    PlainSource plain;
    // The overrides named execute hide the base's overload with values, so the call has to go
    // through a reference to the base.
    DataSource& source = plain;
    DataSource::ErrorEnum error = DataSource::NONE;
    EXPECT_EQ(source.execute(error, 1, "SELECT ?", {DataSource::Value(1LL)}), nullptr);
    EXPECT_EQ(error, DataSource::STATEMENT_ERROR);
}

}  // namespace
}  // namespace quarnel
