#pragma once

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

// The one base through which threads and timer managers hand out shared pointers to themselves; a
// class that is both still has only one owner. Derived classes offer shared_from_this() of their
// own type.
class CYvSharedFromThis : public boost::enable_shared_from_this<CYvSharedFromThis>
{
public:
    virtual ~CYvSharedFromThis() = default;
};
