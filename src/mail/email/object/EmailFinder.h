#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "mail/email/object/EmailContainer.h"

class ExtPtrArray;

// Finds the e-mails of a bundle by the value of a field. It has an index for each of the last names, which reaches as
// far as a search had to go.
//
// An e-mail that the application holds, too, may get another value at any time. Such ones are in no index, but read in
// each search, until they are the bundle's alone again. The bundle tells of every change to its list but for new
// e-mails at the end, and drops its finder when it sorts them.
class EmailFinder {
  public:
    EmailFinder(const ExtPtrArray& containers, const SystemCertsHolder& certs)
        : m_containers(containers), m_certs(certs) {}

    int find(const char* name, const StringBuffer& value);  // the first with it, by its position; or -1
    void lend(_clsEmailContainer& container);               // somebody is about to get a reference
    void remove(_clsEmailContainer& container);             // it is about to leave the bundle

  private:
    struct Index {
        std::string name;
        uint64_t end = 0;  // the e-mails of lower places are in it
        std::unordered_map<std::string, std::map<uint64_t, _clsEmailContainer*>> byValue;
    };

    Index& indexOf(const char* name);
    int positionOf(uint64_t place) const;  // of the first that isn't before it
    _clsEmailContainer* containerAt(int i) const;
    std::string valueOf(_clsEmailContainer& container, const std::string& name) const;
    void addTo(Index& index, _clsEmailContainer& container) const;
    void removeFromAll(_clsEmailContainer& container);
    void takeBack();

    const ExtPtrArray& m_containers;
    const SystemCertsHolder& m_certs;
    std::vector<Index> m_indexes;
    std::vector<_clsEmailContainer*> m_lent;
};
