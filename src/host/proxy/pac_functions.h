#pragma once

#include <string_view>

// What proxy scripts may call, besides dnsResolve(), myIpAddress() and the language itself.
inline constexpr std::string_view pacFunctions = R"js(
// Asks DNS only once for each name: companies' servers may take their time for those of the
// internet, and the usual script looks up the same host again and again.
var dnsResolve = (function (ask, known) {
    return function (host) {
        if (!(host in known))
            known[host] = ask(host);
        return known[host];
    };
})(dnsResolve, Object.create(null));

function isPlainHostName(host) {
    return !/[.:]/.test(host);
}

function dnsDomainIs(host, domain) {
    return host.length >= domain.length && host.substring(host.length - domain.length) === domain;
}

function localHostOrDomainIs(host, name) {
    return host === name || name.indexOf(host + '.') === 0;
}

function dnsDomainLevels(host) {
    return host.split('.').length - 1;
}

function isResolvable(host) {
    return dnsResolve(host) !== null;
}

function convert_addr(address) {
    return address.split('.').reduce(function (sum, part) { return sum * 256 + (part & 255); }, 0);
}

(function (global) {
    var isAddress = /^\d{1,3}(\.\d{1,3}){3}$/;

    // What is no network contains nobody.
    function contains(network, mask, host) {
        var address = isAddress.test(host) ? host : dnsResolve(host);
        return isAddress.test(network) && address !== null &&
            ((convert_addr(address) ^ convert_addr(network)) & mask) === 0;
    }

    global.isInNet = function (host, network, mask) {
        return isAddress.test(mask) && contains(network, convert_addr(mask), host);
    };

    global.isInNetEx = function (host, network) {
        var parts = /^(.+)\/(\d|[12]\d|3[0-2])$/.exec(network);
        return parts !== null && contains(parts[1], -Math.pow(2, 32 - parts[2]), host);
    };
})(this);

// As in browsers it is nearly a regular expression, and companies use that: "(*.a.test|a.test)",
// "172.1[6-9].*". What makes none, such as "*[0", is only text with wildcards.
function shExpMatch(text, pattern) {
    function matches(literal) {
        var expression = pattern.replace(literal, '\\$&').replace(/\*/g, '.*').replace(/\?/g, '.');
        return new RegExp('^' + expression + '$').test(text);
    }
    try {
        return matches(/\./g);
    } catch (error) {
        return matches(/[.+^$(){}|\[\]\\]/g);
    }
}

// These would know IPv6, too, if there were any here.
var isResolvableEx = isResolvable, myIpAddressEx = myIpAddress;

function dnsResolveEx(host) {
    return dnsResolve(host) || '';
}

function sortIpAddressList(list) {
    return list.split(';').sort(function (one, other) {
        return convert_addr(one) - convert_addr(other);
    }).join(';');
}

function alert() {}

// The ranges below include both ends, and may go round the end of the day, week or year. With
// "GMT" as last argument they don't mean local time.
(function (global) {
    var days = ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT'];
    var months = ['JAN', 'FEB', 'MAR', 'APR', 'MAY', 'JUN', 'JUL', 'AUG', 'SEP', 'OCT', 'NOV', 'DEC'];

    function isBetween(first, value, last) {
        return first <= last ? first <= value && value <= last : first <= value || value <= last;
    }

    function read(given) {
        var values = Array.prototype.slice.call(given);
        var prefix = values[values.length - 1] === 'GMT' ? 'getUTC' : 'get';
        if (prefix === 'getUTC')
            values.pop();
        var now = new Date();
        return { values: values, now: function (part) { return now[prefix + part](); } };
    }

    global.weekdayRange = function () {
        var range = read(arguments);
        var first = days.indexOf(range.values[0]);
        var last = range.values.length > 1 ? days.indexOf(range.values[1]) : first;
        return first >= 0 && last >= 0 && isBetween(first, range.now('Day'), last);
    };

    // (hour), (hour, hour), (hour, minute, hour, minute) or with seconds as well.
    global.timeRange = function () {
        var range = read(arguments);
        var count = Math.ceil(range.values.length / 2);
        function seconds(parts) {
            return parts.reduce(function (sum, part) { return sum * 60 + Number(part); }, 0);
        }
        var now = ['Hours', 'Minutes', 'Seconds'].slice(0, count).map(range.now);
        return isBetween(seconds(range.values.slice(0, count)), seconds(now),
                         seconds(range.values.slice(-count)));
    };

    // Any of day, month and year, once for that date or twice for a range.
    global.dateRange = function () {
        var range = read(arguments);
        var weights = { FullYear: 12 * 32, Month: 32, Date: 1 };
        var parts = range.values.map(function (value) {
            return months.indexOf(value) >= 0 ? 'Month' : value > 31 ? 'FullYear' : 'Date';
        });
        var numbers = range.values.map(function (value) {
            return months.indexOf(value) >= 0 ? months.indexOf(value) : Number(value);
        });
        var count = parts.lastIndexOf(parts[0]) > 0 ? parts.length / 2 : parts.length;
        function days(values) {
            return values.reduce(function (sum, value, index) {
                return sum + weights[parts[index]] * value;
            }, 0);
        }
        return isBetween(days(numbers.slice(0, count)), days(parts.slice(0, count).map(range.now)),
                         days(numbers.slice(-count)));
    };
})(this);
)js";
