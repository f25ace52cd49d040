/*
 * Checks curve points and the arithmetic beneath them, with the processor's special instructions
 * and with the portable code. Points are multiplied by table, by formulas and inside sumHasX, and
 * the results have to agree with each other and with fixed x values. Field numbers have an inner
 * form, which enter and leave convert to and from, so a coordinate has to leave the field before
 * it is compared as a plain number. The choice between the two code paths is shared by the whole
 * process, so whoever changes it sets it back.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "core/platform/CpuFeatures.h"
#include "publickey/ec/EcCurve.h"

namespace {

typedef std::vector<uint8_t> Bytes;

std::string hex(const uint8_t* p, size_t n) {
    static const char digits[] = "0123456789ABCDEF";
    std::string s;
    for (size_t i = 0; i < n; i++) s += digits[p[i] >> 4], s += digits[p[i] & 15];
    return s;
}

// Wrapping the limbs lets the helpers return a number by value and vectors hold it. The limbs
// start at zero, so code that sets a few of them leaves a proper number.
struct Scalar {
    EcNumber limbs = {};
};

Scalar small(int k) {
    Scalar r;
    r.limbs[0] = (uint64_t)k;
    return r;
}

// k·2^bits, k below n or not.
Scalar shifted(const EcField& order, int k, int bits) {
    // Every doubling is reduced by the order, so the result stays below it even where k·2^bits
    // would outgrow the limbs.
    Scalar r = small(k);
    while (bits--) order.add(r.limbs, r.limbs, r.limbs);
    return r;
}

Scalar negative(const EcField& order, Scalar k) {
    order.negate(k.limbs, k.limbs);
    return k;
}

// With the processor's help and without it.
class EcCurves : public testing::TestWithParam<bool> {
  protected:
    void SetUp() override { CpuFeatures::forcePortable(GetParam()); }
    // Without this, the setting of the last case would carry over into whichever test runs next.
    void TearDown() override { CpuFeatures::forcePortable(false); }
};
INSTANTIATE_TEST_SUITE_P(Processor, EcCurves, testing::Values(false, true));

// x of a multiple of the base point, computed by a different library.
TEST_P(EcCurves, MultiplesOfTheBasePoint) {
    static const struct {
        const char *curve, *x;
    } cases[] = {
        {"secp256r1", "89A92848097415B26335A5BA3E4684A5BF128491C463F204CCE2ACBEFD76BCB6"},
        {"secp384r1",
         "46C158A01FDD6AB6A5FEFADE9E283BA2340AAFE530D886FA010B95164806C44FB38E7E2350BC9E0028A2C1702D216FA7"},
        {"secp521r1",
         "00C12B98A3DB6148C2FAB67E9FF92558080840E5965355EA65633BD52200837221BF45AA82836442610FC839A5C619B939231B"
         "DC708D3E49F15E5F37F1D8883FC9A8"},
        {"secp256k1", "40A1341DD25061631BEF75D897DBF77AF55B7DBA69519261F2AEC94E7BAC1E11"},
        {"secp192r1", "D1A21FE87BDC387C6650A5DD42E836B3140992A3FDF78564"},
        {"secp224r1", "5E90551DB3CDF4665D223B6B65ED64E922722C921C50C540625B86F1"},
        {"brainpoolP160r1", "20CF63B1C410319568CECD503B4C19A6FBEC1B82"},
        {"brainpoolP192r1", "7626AE5A02C266AEF5C3056A0DEB0FF82FC2D99DD8A2A297"},
        {"brainpoolP224r1", "8B23855924F3BFFB10190F80F0CC912535220FFAD6EFBDDB2DBA55B4"},
        {"brainpoolP256r1", "93613F8B25E825C6B5250EC71C03C674B31169D391BBB20890379ECC5E787F4A"},
        {"brainpoolP320r1", "B82333658845D91F4ACF916A5953714782B8D289B83FF044E7F0BCE57F058D7A690C5002B626FACF"},
        {"brainpoolP384r1",
         "1DF15FF831873C9C6DCA824F1E6782B0CB830115E29A0F4FFC13C406DEF0796F2B6B09B928B70173E22DF0183C7E8787"},
        {"brainpoolP512r1",
         "6415EF3CEB61B288F42E34D87E900F0B344A9C898B0C1AE6091F7E72BE645D70087E6E6EB72BB6DB10C69E6DA65EE4C1B608"
         "00FF0C5E91A19E4906535577C4E4"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.curve);
        const EcCurve* curve = EcCurve::byName(c.curve);
        ASSERT_TRUE(curve);
        size_t n = (size_t)curve->bytes();
        Bytes k(n), xy(2 * n);
        // k[0] stays 0, which keeps the scalar below the order of every curve in the table. The
        // other bytes run 42, 79, 116 and so on, modulo 256.
        for (size_t i = 1; i < n; i++) k[i] = (uint8_t)(i * 37 + 5);
        EcNumber scalar, zero = {}, x;
        curve->order.fromBytes(scalar, k.data());

        EcPoint byTable, byFormulas, back;
        curve->multiplyBase(byTable, scalar);
        curve->pointToBytes(xy.data(), byTable);
        EXPECT_EQ(hex(xy.data(), n), c.x);
        curve->multiply(byFormulas, scalar, curve->base);
        EXPECT_TRUE(curve->field.equal(byFormulas.x, byTable.x));
        EXPECT_TRUE(curve->field.equal(byFormulas.y, byTable.y));

        curve->order.fromBytes(x, xy.data());
        // x is a number modulo p and may be as large as n or larger, while sumHasX is given only
        // values below n.
        if (curve->order.isReduced(x)) {
            // The first scalar belongs to the base point and the second to the point passed in. So
            // k·G + 0·Q and 0·G + k·G both have this x, while k·G + k·G = 2k·G does not.
            EXPECT_TRUE(curve->sumHasX(scalar, zero, byTable, x));
            EXPECT_TRUE(curve->sumHasX(zero, scalar, curve->base, x));
            EXPECT_FALSE(curve->sumHasX(scalar, scalar, curve->base, x));
        }

        EXPECT_TRUE(curve->pointFromBytes(back, xy.data()));
        // The lowest bit of y tells the two points with the same x apart, and it sits in the last
        // byte of xy because the bytes run from high to low.
        EXPECT_TRUE(curve->decompress(back, xy.data(), xy[2 * n - 1] & 1));
        EXPECT_TRUE(curve->field.equal(back.y, byTable.y));
        curve->decompress(back, xy.data(), !(xy[2 * n - 1] & 1));
        // The other parity has to give p − y, so the two y add up to zero in the field.
        curve->field.add(x, back.y, byTable.y);
        EXPECT_TRUE(curve->field.isZero(x));
    }
}

// The scalars with which an addition meets two equal points or its opposite, and their neighbours: all ways to multiply
// agree with the plainest one, adding the point again and again by sumHasX's formulas, which treat these cases openly.
TEST_P(EcCurves, AwkwardScalars) {
    for (int i = 0; const EcCurve* c = EcCurve::at(i); i++) {
        SCOPED_TRACE(c->parameters->name);
        std::vector<Scalar> scalars;
        // Runs through 1 to 6 and then 10, 14 and so on up to 62, each together with n − k.
        for (int k = 1; k <= 62; k += k < 6 ? 1 : 4)
            scalars.push_back(small(k)), scalars.push_back(negative(c->order, small(k)));
        // top is the lowest bit of the highest digit. If the width were 6, a 256-bit order would
        // give 255 / 6 · 6 = 252, and the scalars below would be k·2^253 modulo n.
        const int width = EcCurve::baseWidth(c->field.limbs), top = (c->order.bits - 1) / width * width;
        for (int k = 1; k <= 32; k++) {  // twice the share of the highest digit
            scalars.push_back(shifted(c->order, k, top + 1));
            scalars.push_back(negative(c->order, scalars.back()));
        }
        for (const Scalar& k : scalars) {
            EcPoint byTable, byFormulas;
            c->multiplyBase(byTable, k.limbs);
            c->multiply(byFormulas, k.limbs, c->base);
            ASSERT_TRUE(c->field.equal(byTable.x, byFormulas.x));
            ASSERT_TRUE(c->field.equal(byTable.y, byFormulas.y));
            EcNumber x, zero = {};
            c->field.leave(x, byTable.x);
            if (!c->order.isReduced(x)) continue;
            ASSERT_TRUE(c->sumHasX(k.limbs, zero, c->base, x));
        }
        // k·G + k·G = 2k·G, and k·G − k·G has no x.
        EcPoint four;
        EcNumber x;
        c->multiplyBase(four, small(4).limbs);
        c->field.leave(x, four.x);
        // An x of 4·G that is not below n cannot be asked for, so such a curve is let through
        // here.
        EXPECT_TRUE(c->sumHasX(small(2).limbs, small(2).limbs, c->base, x) || !c->order.isReduced(x));
        EXPECT_FALSE(c->sumHasX(small(2).limbs, negative(c->order, small(2)).limbs, c->base, x));
    }
}

TEST_P(EcCurves, RefusesWhatIsNoPoint) {
    for (int i = 0; const EcCurve* c = EcCurve::at(i); i++) {
        SCOPED_TRACE(c->parameters->name);
        size_t n = (size_t)c->bytes();
        Bytes good(2 * n), zero(2 * n), p(n);
        // The base point has to pass first, so that the refusals below are due to the changed
        // bytes. (0, 0) is not on a curve whose constant term is not zero.
        c->pointToBytes(good.data(), c->base);
        c->field.toBytes(p.data(), c->field.modulus);
        EcPoint point;
        EXPECT_TRUE(c->pointFromBytes(point, good.data()));
        EXPECT_FALSE(c->pointFromBytes(point, zero.data()));
        Bytes off = good;
        // For one x only y and p − y fit, so a y with its lowest bit flipped leaves the curve.
        off[2 * n - 1] ^= 1;
        EXPECT_FALSE(c->pointFromBytes(point, off.data()));

        // x + p for a point with a small x, which fits the same bytes where p leaves room.
        Bytes x(n);
        // Finds the smallest x from 1 upwards that has a point. All the higher bytes stay zero.
        do x[n - 1]++;
        while (!c->decompress(point, x.data(), false));
        Bytes same(2 * n);
        c->pointToBytes(same.data(), point);
        int carry = 0;
        // Adds p to the x half from the last byte to the first and leaves y alone. With bytes 05
        // and FF the sum 260 stores 04 and carries 1. Such an x is congruent to a good one, yet it
        // has to be refused, or one point would have two encodings.
        for (size_t j = n; j-- > 0; carry >>= 8) same[j] = (uint8_t)(carry += same[j] + p[j]);
        EXPECT_FALSE(c->pointFromBytes(point, same.data()));
        EXPECT_FALSE(c->decompress(point, same.data(), false));
        x[n - 1] = 0;
        // Now the search is for an x without a point. About half of all x have none, so it ends
        // long before 100.
        do x[n - 1]++;
        while (c->decompress(point, x.data(), false));
        EXPECT_LT(x[n - 1], 100);
    }
}

TEST(EcCurve, Names) {
    EXPECT_STREQ(EcCurve::byName(" P-384\r\n")->parameters->name, "secp384r1");
    EXPECT_STREQ(EcCurve::byName("BP-512")->parameters->name, "brainpoolP512r1");
    // Both lookups return the same object, so pointers can be compared. A name may have blanks
    // around it, but an OID is not taken as a name.
    EXPECT_EQ(EcCurve::byOid("1.3.132.0.10"), EcCurve::byName("secp256k1"));
    for (const char* unknown : {"", " ", "p-", "p-384 p-521", "1.3.132.0.10", "a-name-that-is-longer-than-any-of-them"})
        EXPECT_EQ(EcCurve::byName(unknown), nullptr) << unknown;
    EXPECT_EQ(EcCurve::byName(nullptr), nullptr);
    EXPECT_EQ(EcCurve::byOid("1.3.132.0.1"), nullptr);
}

// Products against doubling and adding, inverses against products, with and without the processor's help.
TEST(EcField, ProductsAndInverses) {
    for (bool portable : {true, false}) {
        CpuFeatures::forcePortable(portable);
        // Even i takes the prime of curve i / 2 and odd i its order, so both moduli of each curve
        // are covered.
        for (int i = 0; i < 2 * EcParameters::kCount; i++) {
            const EcParameters* from = EcParameters::at(i / 2);
            SCOPED_TRACE(std::string(from->name) + (i % 2 ? " n" : " p") + (portable ? " portable" : ""));
            const EcCurve* c = EcCurve::at(i / 2);
            Bytes modulus((size_t)c->bytes());
            const EcField& known = i % 2 ? c->order : c->field;
            known.toBytes(modulus.data(), known.modulus);
            EcField f;
            f.setUp(modulus.data(), (int)modulus.size());

            // 0, 1, m − 1, runs of ones and of zeros, and numbers without a pattern.
            std::vector<Scalar> numbers = {small(0), small(1), small(2), negative(f, small(1)), negative(f, small(2))};
            // A run is 2^bit − 1, for bits 31, 128, 225 and so on, and crosses the limbs at
            // different places. The bound on bit keeps 2^bit below the modulus.
            for (int bit = 31; bit < f.bits - 1; bit += 97) {
                Scalar run = shifted(f, 1, bit);
                f.sub(run.limbs, run.limbs, numbers[1].limbs);
                numbers.push_back(run);
                numbers.push_back(negative(f, run));
            }
            uint64_t state = 12345;
            for (int j = 0; j < 8; j++) {
                Scalar any;
                for (int l = 0; l < f.limbs; l++)
                    any.limbs[l] = state = state * 6364136223846793005u + 1442695040888963407u;
                // A top limb smaller than that of the modulus makes the whole number smaller,
                // whatever the lower limbs are.
                any.limbs[f.limbs - 1] %= f.modulus[f.limbs - 1];
                numbers.push_back(any);
            }
            for (const Scalar& a : numbers) {
                Scalar inner, r, inverse;
                f.enter(inner.limbs, a.limbs);
                for (const Scalar& b : numbers) {
                    Scalar sum;
                    // Works through b from its highest bit, doubling and then adding a where the
                    // bit is set. For b = 5 the sum goes a, 2a, 5a.
                    for (int bit = f.bits - 1; bit >= 0; bit--) {
                        f.add(sum.limbs, sum.limbs, sum.limbs);
                        if (b.limbs[bit / 64] >> bit % 64 & 1) f.add(sum.limbs, sum.limbs, a.limbs);
                    }
                    // One factor is in inner form and one is plain, so the product comes out plain
                    // and can be compared with sum directly.
                    f.mul(r.limbs, inner.limbs, b.limbs);
                    ASSERT_TRUE(f.equal(r.limbs, sum.limbs));
                }
                f.mul(r.limbs, inner.limbs, inner.limbs);
                // inverse only lends its space to the square here; invert overwrites it
                // afterwards.
                f.sqr(inverse.limbs, inner.limbs);
                ASSERT_TRUE(f.equal(r.limbs, inverse.limbs));
                f.invert(inverse.limbs, inner.limbs);
                f.mul(r.limbs, inner.limbs, inverse.limbs);
                // The product of two inner forms is an inner form again, so it is compared with
                // f.one and not with a plain 1. Zero has no inverse, and there the product has to
                // be zero.
                ASSERT_TRUE(f.equal(r.limbs, f.isZero(a.limbs) ? small(0).limbs : f.one));
            }
        }
    }
    CpuFeatures::forcePortable(false);
}

}  // namespace
