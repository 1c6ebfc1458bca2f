#pragma once

// Lets log configurations name "udp:host:port" as an output. Call it once, before the first one is
// read. The host is looked up for every line, so an address is better than a name.
void registerUDPLogOutlet();
