#pragma once

#include <memory>
#include <string>

#include "socket/tcp_socket.h"

// What came of an attempt to reach the appliance.
struct ConnectionResult {
    std::unique_ptr<CTCPSocket> socket = {};  // null: it failed, and the rest says why
    bool isBusy = false;                      // the appliance is there and has too much to do
    bool isDateWrong = false;  // it is there, but its certificate isn't valid by today's date
    std::string trouble = {};  // for administrators: "appliance.test:443: nothing listens there"
};
