#include "state/harlen_client_state.h"

#include <gtest/gtest.h>

namespace {

using dato::ar::Archiver;
using dato::ar::Unarchiver;

TEST(HarlenClientState, TravelsAsItsNumber) {
    std::string archive;
    Archiver out(archive);
    out << HarlenClientState::Connected;
    EXPECT_EQ(archive, "|L2|");
    Unarchiver in(archive);
    HarlenClientState state;
    in >> state;
    EXPECT_EQ(state, HarlenClientState::Connected);
}

TEST(HarlenClientState, RefusesNumbersThatAreNoState) {
    for (const std::string archive : {"|L4|", "|L-1|", "|L4294967296|", "|L2"}) {
        Unarchiver in(archive);
        auto state = HarlenClientState::Connecting;
        EXPECT_THROW(in >> state, dato::ar::UnarchiveError) << archive;
        EXPECT_EQ(state, HarlenClientState::Connecting);
    }
}

TEST(HarlenClientState, HasAWordForSettings) {
    EXPECT_EQ(toString(HarlenClientState::Disconnected), "disconnected");
    EXPECT_EQ(toString(HarlenClientState::Uninstalled), "uninstalled");
}

}  // namespace
