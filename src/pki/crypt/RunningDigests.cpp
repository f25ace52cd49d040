/*
 * Hashes data that arrives in pieces, with one running state for each family of algorithms and one
 * for BLAKE2b. A call to add begins a state if its slot is empty, then feeds it. A call to finish
 * goes through add with no data, appends the digest and empties the slot, so the next add begins
 * anew. Nothing here takes a lock.
 */
#include "pki/crypt/RunningDigests.h"

#include <new>
#include <utility>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvBlake2b.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/Haval2.h"

bool RunningDigests::Choice::isBlake2b() const {
    return hashId >= _zvHash::idBlake2b128 && hashId <= _zvHash::idBlake2b512;
}

// The slot in m_states, used as an index without a further check: a new id has to stay below
// kNumSlots. SHA-384 and SHA-512 give the slot of SHA-256.
static int familyOf(int id) {
    switch (id) {
        case _zvHash::idSha224:
        case _zvHash::idSha384:
        case _zvHash::idSha512:
            return _zvHash::idSha256;
        case _zvHash::idSha3_256:
        case _zvHash::idSha3_384:
        case _zvHash::idSha3_512:
            return _zvHash::idSha3_224;
        default:
            return id;
    }
}

static const HashAlgorithm* algorithmOf(const RunningDigests::Choice& choice) {
    switch (choice.hashId) {
        case _zvHash::idHaval:
            return &Haval2::algorithm(choice.havalRounds, choice.havalBits);
        case _zvHash::idSha1Cut96:
            return nullptr;
        default:
            return _zvHash::algorithmOf(choice.hashId);
    }
}

RunningDigests::~RunningDigests() {
    for (HashState* state : m_states) delete state;
    delete m_blake2b;
}

void RunningDigests::discard(const Choice& choice) {
    if (choice.isBlake2b()) {
        // The slot is null afterwards, so neither the destructor nor a second discard deletes the
        // state again.
        delete std::exchange(m_blake2b, nullptr);
    } else if (choice.hashId > 0) {
        delete std::exchange(m_states[familyOf(choice.hashId)], nullptr);
    }
}

bool RunningDigests::add(const Choice& choice, const DataBuffer& data, LogBase& log) {
    if (choice.isBlake2b()) {
        if (!m_blake2b) {
            m_blake2b = _zvBlake2b::createNewObject();
            const DataBuffer& key = choice.blake2bKey;
            // Key and length count only here: later pieces go into the running state, whatever
            // their Choice says. A state that failed to initialize is discarded, or the next add
            // would feed it.
            if (!m_blake2b || !m_blake2b->initialize(_zvHash::hashLen(choice.hashId), key.getData2(), key.getSize())) {
                discard(choice);
                return failWith(log, "The key of BLAKE2b has at most 64 bytes.");
            }
        }
        m_blake2b->update(data.getData2(), data.getSize());
        return true;
    }
    if (!CryptDefs::isHash(choice.hashId, log)) return false;
    const HashAlgorithm* algorithm = algorithmOf(choice);
    if (!algorithm) return failWith(log, "This hash algorithm can't work in pieces.");
    HashState*& state = m_states[familyOf(choice.hashId)];
    if (!state) state = new (std::nothrow) HashState(*algorithm);
    if (state) state->add(data.getData2(), data.getSize());
    return state != nullptr;
}

bool RunningDigests::finish(const Choice& choice, DataBuffer& out, LogBase& log) {
    if (!add(choice, DataBuffer(), log)) return false;
    bool ok;
    if (choice.isBlake2b()) {
        ok = m_blake2b->final_db(out);
    } else {
        // Not null, since add has just succeeded. The length comes from the state: begun as
        // SHA-256 and finished with a Choice of SHA-512, it gives 32 bytes.
        HashState& state = *m_states[familyOf(choice.hashId)];
        Digest digest;
        state.finish(digest);
        ok = out.append(digest, state.algorithm().digestSize);
    }
    discard(choice);
    return ok;
}
