#pragma once

// Does something at the end of a scope, however that is left:
//
//     const ScopeExit restore{[&] { cursor.restore(); }};
template <class Call>
struct ScopeExit {
    Call call;
    ~ScopeExit() { call(); }
};
template <class Call>
ScopeExit(Call) -> ScopeExit<Call>;
