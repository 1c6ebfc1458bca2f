/*
 * Writes and reads an operation's outcome, the flag first, because it decides whether two texts
 * follow.
 */
#include "dato/ar/detailed_error.h"

using dato::ar::Archiver;
using dato::ar::Unarchiver;

Archiver& operator<<(Archiver& out, const DetailedError& error) {
    out << error.success;
    return error.success ? out : out << error.message << error.details;
}

Unarchiver& operator>>(Unarchiver& in, DetailedError& error) {
    // Clears texts left from an earlier value, as a success brings none to replace them.
    error = {};
    in >> error.success;
    return error.success ? in : in >> error.message >> error.details;
}
