#pragma once

#include <numeric>
#include <vector>

#include "libs/numerics/tnl_exception.h"

/// Walks through the k-subsets of {1 ... n} in colexicographic order:
///
///     for (tmv_combination pair(4, 2); !pair.done(); pair.next()) use(pair[1], pair[2]);
class tmv_combination {
public:
    /// Done at once when k > n.
    tmv_combination(int n, int k) : _n(n) {
        tnl_require(n >= 0 && k >= 0);
        _members.resize(k);
        reset();
    }

    void reset() {
        std::iota(_members.begin(), _members.end(), 1);
        _done = std::ssize(_members) > _n;
    }

    /// After the last subset, which stays readable, `done` is true.
    void next() {
        for (auto member = _members.begin(); member != _members.end(); ++member) {
            const int limit = member + 1 == _members.end() ? _n : member[1] - 1;
            if (*member < limit) {
                ++*member;
                std::iota(_members.begin(), member, 1);
                return;
            }
        }
        _done = true;
    }

    bool done() const { return _done; }

    /// The members in ascending order, at positions 1 ... k.
    int operator[](int position) const {
        tnl_require_index(position - 1, std::ssize(_members));
        return _members[position - 1];
    }

private:
    int _n;
    std::vector<int> _members;
    bool _done = false;
};
