/*
 * Turns the hexadecimal parameters of a curve into fields, inner-form constants and tables, and
 * works with its points. The look-ups by name and by OID lead through at, which sets a curve up
 * once, under a flag of its own, before it hands out a pointer to static storage. Points come in
 * as plain bytes, are checked and enter the inner form; on the way out they leave it.
 * Multiplication goes to operations picked by the number of limbs, with a table of base multiples
 * that the first base multiplication makes for all threads.
 */
#include "publickey/ec/EcCurve.h"

#include <cstring>
#include <mutex>
#include <new>

#include "publickey/ec/EcPoints.h"

// The number, in as many bytes as it is written with.
static int hexToBytes(uint8_t* out, const char* hex) {
    int n = 0;
    for (; hex[2 * n]; n++) {
        out[n] = 0;
        for (int i = 0; i < 2; i++) {
            char c = hex[2 * n + i];
            out[n] = (uint8_t)(out[n] << 4 | (c <= '9' ? c - '0' : c - 'A' + 10));
        }
    }
    return n;
}

// The field must be set up first: its size says how many bytes are read, and its product brings
// the number into the inner form.
static void enterHex(const EcField& f, uint64_t* r, const char* hex) {
    uint8_t bytes[8 * kEcLimbs];
    hexToBytes(bytes, hex);
    f.fromBytes(r, bytes);
    f.enter(r, r);
}

void EcCurve::setUp(const EcParameters& from) {
    uint8_t bytes[8 * kEcLimbs];
    parameters = &from;
    field.setUp(bytes, hexToBytes(bytes, from.p));
    order.setUp(bytes, hexToBytes(bytes, from.n));
    enterHex(field, a, from.a);
    enterHex(field, b, from.b);
    enterHex(field, base.x, from.gx);
    enterHex(field, base.y, from.gy);

    // This becomes 3 + a, which is 0 just when a is −3.
    EcNumber three;
    field.add(three, field.one, field.one);
    field.add(three, three, field.one);
    field.add(three, three, a);
    aKind = kOther;
    if (field.isZero(a)) aKind = kZero;
    if (field.isZero(three)) aKind = kMinusThree;
    m_points = &EcPointOperations::forLimbs(field.limbs);
    m_points->fillTable(*this, oddBase, 1);
}

// One set for each way to multiply: the tests ask for both.
static EcCurve curves[2][EcParameters::kCount];

const EcCurve* EcCurve::at(int index) {
    static std::once_flag ready[2][EcParameters::kCount];
    const EcParameters* parameters = EcParameters::at(index);
    if (!parameters) return nullptr;
    const int set = EcField::hasFastProducts();
    std::call_once(ready[set][index], [&] { curves[set][index].setUp(*parameters); });
    return &curves[set][index];
}

void EcCurve::cleanupMemory() {
    for (auto& set : curves)
        for (EcCurve& curve : set) delete[] curve.m_baseTable.exchange(nullptr);
}

const EcCurve* EcCurve::byName(const char* name) {
    // The name in lower case between two spaces, as the list has it.
    char wanted[32] = " ";
    unsigned int n = 1;
    while (name && *name && strchr(" \t\r\n", *name)) name++;
    for (; name && *name && !strchr(" \t\r\n", *name); name++) {
        // At most 29 characters fit: the two spaces and the final zero take the other three of 32.
        if (n == sizeof wanted - 2) return nullptr;
        wanted[n++] = *name >= 'A' && *name <= 'Z' ? (char)(*name + 32) : *name;
    }
    while (name && *name && strchr(" \t\r\n", *name)) name++;
    // n is still 1 for a null or blank name, which also keeps *name from being read through null.
    // Anything left after the white space is a second word and matches nothing.
    if (n == 1 || *name) return nullptr;
    wanted[n] = ' ';
    for (int i = 0; i < EcParameters::kCount; i++)
        if (strstr(EcParameters::at(i)->names, wanted)) return at(i);
    return nullptr;
}

const EcCurve* EcCurve::byOid(const char* oid) {
    for (int i = 0; oid && i < EcParameters::kCount; i++)
        if (strcmp(EcParameters::at(i)->oid, oid) == 0) return at(i);
    return nullptr;
}

void EcCurve::curveSide(uint64_t* r, const uint64_t* x) const {
    EcNumber sum;
    field.sqr(sum, x);
    field.add(sum, sum, a);
    field.mul(sum, sum, x);
    field.add(r, sum, b);
}

bool EcCurve::pointFromBytes(EcPoint& r, const uint8_t* xy) const {
    EcNumber left, right;
    field.fromBytes(r.x, xy);
    field.fromBytes(r.y, xy + bytes());
    // Coordinates of p or more are refused, so a point has just one spelling.
    if (!field.isReduced(r.x) || !field.isReduced(r.y)) return false;
    field.enter(r.x, r.x);
    field.enter(r.y, r.y);
    field.sqr(left, r.y);
    curveSide(right, r.x);
    return field.equal(left, right) != 0;
}

void EcCurve::pointToBytes(uint8_t* xy, const EcPoint& p) const {
    EcNumber plain;
    field.leave(plain, p.x);
    field.toBytes(xy, plain);
    field.leave(plain, p.y);
    field.toBytes(xy + bytes(), plain);
}

// a^e for a public e.
static void power(const EcField& f, uint64_t* r, const uint64_t* a, const uint64_t* e) {
    EcNumber x;
    memcpy(x, f.one, sizeof x);
    // One squaring for each bit from the top, and a product where the bit is set: e = 5 goes
    // through a, a² and a⁵.
    for (int i = f.bits - 1; i >= 0; i--) {
        f.sqr(x, x);
        if (e[i / 64] >> i % 64 & 1) f.mul(x, x, a);
    }
    memcpy(r, x, sizeof x);
}

// A square root by Tonelli and Shanks. False for what is no square.
static bool squareRoot(const EcField& f, uint64_t* r, const uint64_t* a) {
    // p − 1 = q·2^twos
    EcNumber half, q = {}, root, rest, turn, t;
    int twos = 1;
    while (!(f.modulus[twos / 64] >> twos % 64 & 1)) twos++;
    // As p is odd, p − 1 and p give the same when shifted right by a bit or more. For p = 13, twos
    // is 2, q is 13 >> 2 = 3 and half is 13 >> 3 = 1.
    auto shifted = [&](uint64_t* out, int by) {
        for (int i = 0; i < kEcLimbs; i++) {
            int from = i + by / 64, shift = by % 64;
            out[i] = from < f.limbs ? f.modulus[from] >> shift : 0;
            if (shift && from + 1 < f.limbs) out[i] |= f.modulus[from + 1] << (64 - shift);
        }
    };
    shifted(q, twos);
    shifted(half, twos + 1);  // (q − 1)/2
    power(f, t, a, half);
    f.mul(root, a, t);
    f.mul(rest, root, t);  // a^q: root² = a·rest

    if (twos > 1) {
        // Any number that is no square gives an element of the order 2^twos.
        EcNumber candidate;
        // This is (p − 1)/2. The power with it is 1 for a square and −1 for a non-square, so the
        // search from 2 on stops at the first non-square.
        shifted(half, 1);
        memcpy(candidate, f.one, sizeof candidate);
        do {
            f.add(candidate, candidate, f.one);
            power(f, t, candidate, half);
        } while (f.equal(t, f.one));
        power(f, turn, candidate, q);
    }
    for (int order = twos; !f.equal(rest, f.one);) {
        int i = 0;
        memcpy(t, rest, sizeof t);
        while (i < order && !f.equal(t, f.one)) f.sqr(t, t), i++;
        // Besides non-squares, 0 ends here, as its powers never become 1. No point has y = 0: it
        // would have order 2.
        if (i == order) return false;
        // Brings turn to the order 2^(i + 1), so that its square lowers the order of rest while
        // root² = a·rest still holds; i therefore shrinks each round. Modulo 13 with a = 4, root
        // is 3, rest 12, turn 8 and i 1; then root becomes 24 = 11 and rest 144 = 1, and 11² = 121
        // = 4.
        for (int j = order - i - 1; j > 0; j--) f.sqr(turn, turn);
        f.mul(root, root, turn);
        f.sqr(turn, turn);
        f.mul(rest, rest, turn);
        order = i;
    }
    memcpy(r, root, sizeof root);
    return true;
}

bool EcCurve::decompress(EcPoint& r, const uint8_t* x, bool odd) const {
    EcNumber side, plain;
    field.fromBytes(r.x, x);
    if (!field.isReduced(r.x)) return false;
    field.enter(r.x, r.x);
    curveSide(side, r.x);
    if (!squareRoot(field, r.y, side)) return false;
    // Parity shows only in the plain form. As p is odd, y and p − y differ in it, so negation
    // gives the other root.
    field.leave(plain, r.y);
    if ((plain[0] & 1) != (odd ? 1u : 0u)) field.negate(r.y, r.y);
    return true;
}

const uint64_t* EcCurve::baseTable() const {
    const uint64_t* table = m_baseTable.load(std::memory_order_acquire);
    if (table) return table;
    // A 256-bit order in four limbs takes width 6: 43 digits of 32 points, each of 8 limbs, so
    // 11008 limbs.
    const int width = baseWidth(field.limbs), digits = (order.bits + width - 1) / width;
    uint64_t* fresh = new (std::nothrow) uint64_t[(size_t)(digits << (width - 1)) * 2 * field.limbs];
    if (!fresh) return nullptr;
    m_points->fillTable(*this, fresh, digits);
    // Another thread may have been quicker. The table stays until cleanupMemory.
    if (m_baseTable.compare_exchange_strong(table, fresh, std::memory_order_acq_rel)) return fresh;
    // The failed exchange has put the winner's table into `table`.
    delete[] fresh;
    return table;
}

void EcCurve::multiply(EcPoint& r, const uint64_t* k, const EcPoint& p) const { m_points->multiply(*this, r, k, p); }

void EcCurve::multiplyBase(EcPoint& r, const uint64_t* k) const {
    const uint64_t* table = baseTable();
    if (table)
        m_points->multiplyBase(*this, r, k, table);
    else
        m_points->multiply(*this, r, k, base);
}

bool EcCurve::sumHasX(const uint64_t* u, const uint64_t* v, const EcPoint& p, const uint64_t* r) const {
    return m_points->sumHasX(*this, u, v, p, r);
}
