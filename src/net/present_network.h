#pragma once

#include <chrono>
#include <string>

// Neither looks at the networks that containers and virtual machines of this one have among
// themselves.

// Changes when the machine gets other addresses, in whatever order the system lists them.
std::string computeNetworkFingerprint();

// What the machine recognizes the present network by later, as a text: its gateways and their
// hardware addresses, or its own addresses where no gateway is known. It waits a moment for one to
// which nothing has been sent yet, as it is soon after the machine's arrival.
std::string presentNetwork(std::chrono::milliseconds patience = std::chrono::milliseconds(300));
// Whether it hasn't left that network, whatever others it has joined since, by a cable or a VPN.
// That waits for nobody.
bool isPresentNetwork(const std::string& network);

// Whether there is any network at all.
bool isNetworkThere();
