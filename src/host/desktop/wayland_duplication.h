#pragma once

#include <memory>

#include "host/desktop/duplication.h"

namespace host {

// That of a desktop on Wayland which hands out its screen, as makeWaylandScreen() has it.
std::shared_ptr<Duplication> makeWaylandDuplication(std::shared_ptr<Duplication> x);

}  // namespace host
