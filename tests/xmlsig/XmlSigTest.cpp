/*
 * Signs small documents and verifies them again, without any outside program. A typical test lets
 * Signer sign, expects Verifier to accept the result, then changes the text and expects a refusal.
 * By custom the word good stands where the signature covers it and becomes evil, while free stands
 * where it doesn't and may change. Failures in signing show as an empty string from trySign, and
 * their causes are looked up in lastErrorText. The last tests look at XAdES signing times and at
 * documents damaged at random.
 */
#include <regex>

#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "Signing.h"
#include "support/Mutations.h"
#include "support/TempDir.h"
#include "xml/ClsXml.h"

namespace {

// Two elements with Ids can be referred to, x with text and y without. No element uses the prefix
// p, so inclusive and exclusive canonical forms of the document differ.
const std::string kDoc = R"(<r xmlns:p="urn:p"><a Id="x">good</a><b Id="y"/></r>)";

std::string signatureIn(const std::string& xml) { return piece(xml, "<ds:Signature ", "</ds:Signature>"); }

// Covers the whole document through one XPath transform and returns an empty string if signing is
// refused. The expression is pasted into XML as it is, so a < or & in it would have to be escaped.
std::string withXPath(const std::string& xml, const std::string& xpath) {
    ClsXml transforms;
    transforms.LoadXml(
        X(R"(<ds:Transforms><ds:Transform Algorithm="http://www.w3.org/TR/1999/REC-xpath-19991116"><ds:XPath>)" +
          xpath + "</ds:XPath></ds:Transform></ds:Transforms>"));
    Signer signer;
    signer.AddSameDocRef2(X(), X("sha256"), transforms, X());
    return signer.trySign(xml);
}

TEST(XmlSigning, PutsTheSignatureInItsPlaceAndChangesNothingElse) {
    const std::string doc = "<?pi?>\n<r  a='1'><!--c--><e/><e>t</e><f Id='x' /></r>\n";
    const struct {
        const char* location;
        // 0 puts the signature inside the element as its last child, 1 behind the element, 2
        // before it. Where the path r|e fits two elements, the later one is meant. An empty
        // element is opened to take the signature, so <f Id='x' /> becomes <f Id='x' >S</f>.
        int mod;
        std::string from, to;  // S stands for the signature
    } cases[] = {{"r", 0, "</r>", "S</r>"}, {"r|e", 0, "t<", "tS<"},        {"r|e", 1, "</e>", "</e>S"},
                 {"r|e", 2, "<e>", "S<e>"}, {"r|f", 0, "' />", "' >S</f>"}, {"r|f", 1, "' />", "' />S"}};
    for (const auto& c : cases) {
        Signer signer(c.location);
        signer.put_SigLocationMod(c.mod);
        // Signs a different document first with the same signer. Positions remembered from it
        // would put the second signature in the wrong place.
        signer.cover("").cover("x", "C14N").sign("<r><e/><f Id='x'>other offsets</f></r>");
        const std::string signedDoc = signer.sign(doc);
        // With the signature cut down to S, the result must equal the input byte for byte,
        // including its odd spaces, quotes and line breaks.
        EXPECT_EQ(replaced(signedDoc, signatureIn(signedDoc), "S"), replaced(doc, c.from, c.to));
        EXPECT_TRUE(Verifier(signedDoc).accepts());
    }
}

// Each case must give no output at all rather than a signature that fails later.
TEST(XmlSigning, FailsRatherThanWriteWhatNobodyCanVerify) {
    EXPECT_EQ(Signer("nowhere").cover("").trySign(kDoc), "");
    EXPECT_EQ(Signer().trySign(kDoc), "") << "covers nothing";
    EXPECT_EQ(Signer().cover("z").trySign(kDoc), "");
    // Two elements now have the Id x, so the reference wouldn't be clear.
    EXPECT_EQ(Signer().cover("x").trySign(replaced(kDoc, "\"y\"", "\"x\"")), "");
    EXPECT_EQ(Signer().cover("sig").trySign(replaced(kDoc, "\"y\"", "\"sig\"")), "");
    EXPECT_EQ(Signer().cover("x", "C14N", "sha3-256").trySign(kDoc), "");
    EXPECT_EQ(Signer().cover("x", "C14M").trySign(kDoc), "");
    EXPECT_EQ(Signer().cover("x", "C14N_20").trySign(kDoc), "");
    Signer unknown, outside;
    unknown.put_SignedInfoCanonAlg(X("EXCL"));
    EXPECT_EQ(unknown.cover("x").trySign(kDoc), "");
    outside.put_SigLocationMod(1);
    EXPECT_EQ(outside.cover("x").trySign(kDoc), "") << "beside the document element";
    EXPECT_EQ(Signer().cover("").trySign("<r><a></r>"), "");
    // A second document element, a repeated attribute, ]]> in plain text, the same behind a CDATA
    // section, and a control character: none of these is well-formed XML.
    for (const char* xml : {"<r/><r2/>", "<r a='1' a='2'/>", "<r>]]></r>", "<r><![CDATA[]]>]]></r>", "<r>\x01</r>"})
        EXPECT_EQ(Signer().cover("").trySign(xml), "") << xml;
    // The counterpart to the list above: ]]> may stand in a comment, it ends a CDATA section, and
    // it may appear in text once its > is escaped.
    EXPECT_TRUE(Verifier(Signer().cover("").sign("<r a='1' b='2'><!-- ]]> --><![CDATA[]]><a/>]]&gt;</r>")).accepts());
    EXPECT_EQ(withXPath(kDoc, "//a"), "");
    // None of these can serve as a prefix: one starts with a digit, xml is reserved, and a colon
    // or a space can't be part of such a name.
    for (const char* prefix : {"1x", "xml", "a:b", "a b"}) {
        Signer signer;
        signer.put_SigNamespacePrefix(X(prefix));
        EXPECT_EQ(signer.cover("").trySign(kDoc), "") << prefix;
    }
    Signer broken;
    broken.AddObject(X("o"), X("<open>"), X(), X());
    EXPECT_EQ(broken.cover("").trySign(kDoc), "");
}

// The sentences in the log are part of the interface, since callers search for them. Changing
// their wording breaks this test on purpose.
TEST(XmlSigning, ProgramsTellFailuresApartByTheirSentences) {
    const struct {
        const char* sentence;
        // A plain function pointer is enough, because the lambdas capture nothing.
        void (*spoil)(Signer&);
    } cases[] = {{"The location of where to insert the Signature was not found.",
                  [](Signer& s) { s.put_SigLocation(X("r|no")); }},
                 {"Did not find same-document Reference Id", [](Signer& s) { s.cover("no"); }},
                 {"Did not find same-document Reference Id", [](Signer& s) { s.cover("x"); }},
                 {"Did not find Object or KeyInfo Reference Id",
                  [](Signer& s) { s.AddObjectRef(X("no"), X("sha256"), X(), X(), X()); }},
                 {"Unrecognized KeyInfoType", [](Signer& s) { s.put_KeyInfoType(X("Foo")); }},
                 {"Unsupported digest method", [](Signer& s) { s.put_SignedInfoDigestMethod(X("md4")); }},
                 {"digestMethod: sha999", [](Signer& s) { s.put_SignedInfoDigestMethod(X("sha999")); }},
                 {"Unsupported digest method", [](Signer& s) { s.cover("y", "C14N", "sha999"); }}};
    for (const auto& c : cases) {
        Signer signer;
        c.spoil(signer);
        // The row's change comes first and x is covered after it. So the row that covers x itself
        // makes two references to x, which fails with the same sentence as an Id that doesn't
        // exist.
        EXPECT_EQ(signer.cover("x").trySign(kDoc), "") << c.sentence;
        EXPECT_TRUE(has(lastErrorText(signer), c.sentence)) << c.sentence << lastErrorText(signer);
    }
    // A signature without KeyInfo can be made, but Verifier has no key for it unless it is given
    // one.
    Signer withoutKey;
    withoutKey.put_KeyInfoType(X("None"));
    const std::string doc = withoutKey.cover("x").sign(kDoc);
    for (const auto& [signedDoc, sentence] :
         {std::pair{doc, "No public key available to verify signature."},
          {replaced(doc, "2001/10/xml-exc-c14n#", "no"), "Unrecognized canonicalization method."}}) {
        Verifier verifier(signedDoc);
        EXPECT_FALSE(verifier.accepts());
        EXPECT_TRUE(has(lastErrorText(verifier), sentence)) << lastErrorText(verifier);
    }
}

TEST(XmlSigning, EveryBehaviorGivesASignatureThatCoversTheDocument) {
    // Each behavior goes with a piece of text that appears in the output only if the behavior took
    // effect. The names are also tried in lower case and in a list with commas.
    const std::pair<const char*, const char*> cases[] = {
        {"indentedsignature", "\r\n      <ds:Transforms>\r\n        <ds:Transform "},
        {"CompactSignedXml", "<r xmlns:p=\"urn:p\"><a"},
        {"NoXmlShorthand,EmptyTypeAttrs", "></ds:SignatureMethod><ds:Reference Type=\"\" URI=\"\">"},
        {"Base64Cr13Entity", "&#13;\r\n"},
        {"EnvelopedTransformFirst",
         "<ds:Transforms><ds:Transform Algorithm=\"http://www.w3.org/2000/09/xmldsig#enveloped"},
        {"ebXmlTransform", "nextMSH"},
        {"TransformSubtractSignature", "/descendant::ds:Signature"},
        {"UBLDocumentSignatures", "here()"},
        {"TransformSignatureXPath", "not(ancestor-or-self::ds:Signature)"},
        {"AttributeSortingBug", "<ds:KeyValue><ECKeyValue "}};
    for (const auto& [behavior, mark] : cases) {
        Signer signer("r", behavior);
        signer.put_SignedInfoCanonAlg(X("C14N_11"));
        // The added line break and the two empty attributes give the behaviors for carriage
        // returns and for the order of attributes something to work on.
        const std::string doc = signer.cover("", "C14N", "SHA-512").sign(replaced(kDoc, "<a ", "\r\n<a p:b='' z='' "));
        EXPECT_TRUE(has(doc, mark)) << doc;
        EXPECT_TRUE(Verifier(doc).accepts()) << behavior;
        Verifier changed(replaced(doc, "good", "evil"));
        EXPECT_FALSE(changed.accepts()) << behavior;
        // Reason 1 means that the digest doesn't match.
        EXPECT_EQ(changed.get_RefFailReason(), 1);
        // With false the digests of the references aren't checked, so the signature over
        // SignedInfo still holds although the text was changed. AttributeSortingBug, the only name
        // here that begins with a capital A, is exempt from this.
        EXPECT_TRUE(changed.VerifySignature(false) || behavior[0] == 'A');
    }
}

// The references are numbered in the order they are added: 0 is the object in the signature, 1 the
// file, 2 the empty data and 3 the KeyInfo. The calls with numbers below rely on that.
TEST(XmlSigning, EnvelopingAndDetached) {
    TempDir dir;
    Signer signer;
    ClsStringBuilder content;
    // Base64 of hello with a line break in it. The Base64 transform makes the digest cover the
    // five decoded bytes, not this text.
    content.m_str.setFromUtf8("aGVs\nbG8=");
    signer.put_KeyInfoId(X("key"));
    signer.AddEnvelopedRef(X("o"), content, X("sha256"), X("Base64"), X());
    signer.AddExternalFileRef(X("a&b"), X(dir.write("a&b", "file")), X("sha1"), X());
    signer.AddExternalBinaryRef(X("empty"), ClsBinData(), X("sha384"), X());
    // Without a document the signature becomes the document, with an XML declaration before it.
    const std::string doc = signer.cover("key").sign("");
    EXPECT_EQ(doc.find("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n<ds:Signature "), 0u);
    EXPECT_TRUE(has(doc, "LPJNul+wow4m6DsqxbninhsWHlwfp0JecwQzYpOLmCQ=")) << "the SHA-256 of hello";

    Verifier verifier(doc);
    // The data of references 1 and 2 lies outside and hasn't been supplied yet.
    EXPECT_FALSE(verifier.accepts());
    verifier.put_IgnoreExternalRefs(true);
    EXPECT_TRUE(verifier.accepts());
    verifier.put_IgnoreExternalRefs(false);
    // Directories are separated by semicolons, and an empty or nonexistent one in the list does no
    // harm.
    verifier.put_ExternalRefDirs(X(";/nowhere;" + dir.dir()));
    // Empty data counts as supplied, which is different from giving none.
    verifier.SetRefDataBd(2, ClsBinData());
    EXPECT_TRUE(verifier.accepts());
    XString uri;
    EXPECT_TRUE(verifier.IsReferenceExternal(1) && verifier.ReferenceUri(1, uri) && uri.equalsUtf8("a&b"));
    // There are only the references 0 to 3. Asking for one beyond them fails with reason 3.
    EXPECT_FALSE(verifier.VerifyReferenceDigest(4));
    EXPECT_EQ(verifier.get_RefFailReason(), 3);
    // More base64 behind the padding, an element in the midst of the text, or a character outside
    // the alphabet must not be skipped over in decoding.
    for (const char* added : {"=ZXZpbA==<", "=<evil/><", "=!<"})
        EXPECT_FALSE(Verifier(replaced(doc, "bG8=<", std::string("bG8") + added)).VerifyReferenceDigest(0));

    verifier.put_ExternalRefDirs(X(dir.dir()));
    // The last part of the directory's path. With it, ../name/a&b leads out of the directory and
    // back to a file that does exist, so a refusal shows that the way out itself isn't allowed.
    const std::string name = dir.dir().substr(dir.dir().rfind('/') + 1);
    // The escaped form %2e%2E must be treated like the two dots it stands for. An absolute path
    // and the directory itself are refused too, all with reason 2, which means that the data
    // wasn't found.
    for (const std::string& path :
         {"../" + name + "/a&amp;b", "%2e%2E/" + name + "/a&amp;b", std::string("/a&amp;b"), std::string(".")}) {
        verifier.LoadSignature(X(replaced(doc, "a&amp;b", path)));
        EXPECT_FALSE(verifier.VerifyReferenceDigest(1));
        EXPECT_EQ(verifier.get_RefFailReason(), 2) << path;
    }
    // Ordinary escapes are still decoded: %61 is the letter a, so this names the same file as
    // before.
    verifier.LoadSignature(X(replaced(doc, "a&amp;b", "%61&amp;b")));
    EXPECT_TRUE(verifier.VerifyReferenceDigest(1));
}

TEST(XmlSigning, XmlOutsideIsTakenAsItIsOrInCanonicalForm) {
    ClsStringBuilder xml;
    xml.m_str.setFromUtf8("<?xml version='1.0'?><o b='1' a='2'/>");
    for (const char* method : {"", "EXCL_C14N"}) {
        Signer signer;
        signer.AddExternalXmlRef(X("o.xml"), xml, X("sha256"), X(method), X());
        Verifier verifier(signer.sign(kDoc));
        // The second text is the canonical form of the first: no declaration, attributes in order,
        // and a separate end tag. Both must be accepted with either method. The third has another
        // value, and only it contains the digit 3 that strchr looks for.
        for (const char* data : {xml.m_str.getUtf8(), "<o a=\"2\" b=\"1\"></o>", "<o a='3' b='1'/>"}) {
            ClsStringBuilder text;
            text.m_str.setFromUtf8(data);
            verifier.SetRefDataSb(0, text, X("utf-8"));
            EXPECT_EQ(static_cast<bool>(verifier.accepts()), !strchr(data, '3')) << method << data;
        }
    }
}

TEST(XmlSigning, SignaturesSideBySideAreVerifiedEachForItself) {
    const std::string doc = Signer().cover("").sign(Signer().cover("").sign(kDoc));  // both have one Id
    Verifier verifier(doc);
    EXPECT_EQ(verifier.get_NumSignatures(), 2);
    EXPECT_TRUE(verifier.accepts(0));
    // There is no sixth signature, so the selector goes to the last one, whose index is 1.
    EXPECT_TRUE(verifier.accepts(5));
    EXPECT_EQ(verifier.get_Selector(), 1);
    EXPECT_TRUE(Ref<ClsXml>(verifier.GetKeyInfo()));

    const std::string properties =
        "<ds:SignatureProperties>by <ds:SignatureProperty>Ana</ds:SignatureProperty></ds:SignatureProperties>";
    const std::string counterSigned =
        "<QualifyingProperties xmlns='http://uri.etsi.org/01903/v1.3.2#'><UnsignedProperties>"
        "<UnsignedSignatureProperties><CounterSignature><ds:Signature/></CounterSignature><CompleteRevocationRefs>"
        "<OtherRefs/></CompleteRevocationRefs><x:SignaturePolicyStore xmlns:x='http://uri.etsi.org/01903/v1.4.1#'/>"
        "</UnsignedSignatureProperties></UnsignedProperties></QualifyingProperties>";
    // Kinds of content that a signature may bring along in its Object: XAdES properties, plain
    // text, signature properties, and unsigned properties with a signature inside them.
    for (const std::string& object : {kXadesTemplate, std::string("by Ana"), properties, counterSigned}) {
        // The declaration gives r the attribute b by default, and canonicalization has to add it
        // to the signed form.
        std::string manyTimes = "<!DOCTYPE r [<!ATTLIST r b CDATA 'c'>]>" + kDoc;
        // Each round adds another signature that covers the whole document. The earlier ones must
        // stay valid beside the later, although they were made before those existed.
        for (int i = 0; i < 3; ++i) {
            Signer signer;
            signer.AddObject(X(), X(object), X(), X());
            manyTimes = signer.cover("").sign(manyTimes);
        }
        for (int i = 0; i < 3; ++i) EXPECT_TRUE(Verifier(manyTimes).accepts(i)) << i << object;
    }
    // Puts the new signature in front of the existing one, so the order in the text is the reverse
    // of the order of signing.
    Signer before;
    before.put_SigLocation(X("r|ds:Signature"));
    before.put_SigLocationMod(2);
    EXPECT_TRUE(Verifier(before.cover("").sign(Signer().cover("").sign(kDoc))).accepts(0));
}

TEST(XmlSigning, AnotherPrefixOrNone) {
    for (const char* prefix : {"", "x"}) {
        // The XPath of this behavior names the signature by its prefix, so the expression must
        // still hit the signature when the prefix is another one or there is none.
        Signer signer("r", "TransformSubtractSignature");
        signer.put_SigNamespacePrefix(X(prefix));
        EXPECT_TRUE(Verifier(signer.cover("").sign(kDoc)).accepts()) << prefix;
    }
}

TEST(XmlSigning, EbicsCoversEveryMarkedElement) {
    std::string marked;
    // The numbers run from 0 to 101, so changing >101< below alters the last of the marked
    // elements and shows that none is dropped at the end of a long list.
    for (int i = 0; i < 102; ++i) marked += "<e authenticate=\"true\">" + std::to_string(i) + "</e>";
    // With EBICS the reference covers the elements marked with authenticate, wherever they are,
    // and leaves out the rest. That is why free may change afterwards.
    const std::string doc = Signer().cover("EBICS", "C14N").sign("<r>" + marked + "free</r>");
    EXPECT_TRUE(has(doc, "<AuthSignature "));
    EXPECT_TRUE(Verifier(replaced(doc, "free", "changed")).accepts());
    EXPECT_FALSE(Verifier(replaced(doc, ">101<", ">0<")).accepts());
}

// Some formats sign only a part of the document, found by element names or by a typical string in
// the text. Each sample has free outside the signed part and good within it.
TEST(XmlSigning, OnlyRealElementsAreLeftOut) {
    const std::string ubl = withXPath("<r><cac:Signature>free</cac:Signature><d><c:ID>QR</c:ID></d>good</r>",
                                      "not(//ancestor-or-self::cac:Signature)");
    // Only the element whose c:ID is QR is left out. The other, of the same name but with the ID
    // 2, stays covered.
    const std::string qr = withXPath("<r><c:D><c:ID>QR</c:ID>free</c:D><c:D><c:ID>2</c:ID>good</c:D></r>",
                                     "not(//ancestor-or-self::c:D[c:ID='QR'])");
    const std::string ebXml =
        Signer("r", "ebXmlTransform")
            .cover("")
            .sign("<r><h s:actor=\"http://schemas.xmlsoap.org/soap/actor/next\">free</h>good</r>");
    const std::string swift =
        Signer("r|LAU").cover("").sign("<r xmlns=\"urn:swift:saa:xsd:saa.2.0\">good<LAU>free</LAU></r>");
    // Inclusive canonicalization would normally take the namespace a of the outer element into the
    // signed form of Documento. For this format it doesn't count, so even the declaration on r may
    // change.
    const std::string dte =
        Signer("r|DTE")
            .cover("x", "C14N")
            .sign("<r xmlns:a=\"free\">www.sii.cl<DTE v=\"1\"><Documento ID=\"x\">good</Documento></DTE></r>");
    const std::string doda = Signer("r|doda").cover("").sign("<r>sat.gob.mx free<doda>good</doda></r>");
    const std::string cma =
        Signer("r|Body|AppHdr|Sgntr")
            .cover("")
            .sign("<r a=\"urn:cma:stp:xsd:stp\">free<Body><Document a=\"\">good</Document></Body></r>");
    for (const std::string& doc : {ubl, qr, ebXml, swift, dte, doda, cma}) {
        EXPECT_TRUE(Verifier(replaced(doc, "free", "changed")).accepts()) << doc;
        EXPECT_FALSE(Verifier(replaced(doc, "good", "evil")).accepts()) << doc;
    }
    // An intact copy of the signed part, closed with its own end tag, to be hidden in a comment.
    const std::string dtePiece = piece(dte, "<DTE", "</Documento>") + "</DTE>";
    // Tags in comments must not mark out what is left open or what is signed, and a second element
    // of the expected name must not be passed over in favour of the good one.
    for (const std::string& forged : {replaced(ubl, "good", "good<!--<cac:Signature>-->evil<!--</cac:Signature>-->"),
                                      replaced(replaced(dte, "good", "evil"), "<DTE", "<!--" + dtePiece + "--><DTE"),
                                      replaced(doda, "<doda>", "<doda a=\"\">evil</doda><doda>"),
                                      replaced(cma, "<Body>", "<Document>evil</Document><Body>"),
                                      replaced(cma, "<Body>", "<p:Document>evil</p:Document><Body>")})
        EXPECT_FALSE(Verifier(forged).accepts()) << forged;
}

TEST(XmlVerifying, RefusesForgeries) {
    // The three starting points: a reference to one element, one to the whole document, and two
    // references to y and x.
    const std::string byId = Signer().cover("x").sign(kDoc), whole = Signer().cover("").sign(kDoc),
                      two = Signer().cover("y").cover("x").sign(kDoc);
    // Properly signed, but with evil as its text. The cases below take its SignedInfo and its
    // digest and put them into the good document.
    const std::string evil = Signer().cover("x").sign(replaced(kDoc, "good", "evil")), endTag = "</ds:Signature>";
    // The start tag has 16 characters. A SHA-256 digest in base64 ends with a single =, so the
    // piece holds the whole value.
    const std::string evilDigest = piece(evil, "<ds:DigestValue>", "=").substr(16);
    const std::string reference = piece(two, "<ds:Reference URI=\"#x\"", "</ds:Reference>");
    // An empty shell of a signature that carries the given content. It is put behind a good
    // signature to see whether content hides there, since signatures side by side are otherwise
    // tolerated.
    const auto forgedBehind = [](const std::string& content) {
        return "<ds:Signature xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\"><ds:SignedInfo/><ds:SignatureValue/>" +
               content + "</ds:Signature>";
    };
    // Most cases keep a good signature and show the reader something it doesn't cover: a second
    // element with the same Id, a document beside the signed one, or content hidden in a second
    // signature. Others use two ways of reading one text, such as entities, default attributes,
    // comments within values or a prefix declared twice. The last ones name algorithms that aren't
    // known, or entities that refer to a file or to themselves.
    const std::pair<const char*, std::string> attacks[] = {
        {"a twin before", replaced(byId, "<a ", "<a Id=\"x\">evil</a><a ")},
        {"a twin in the signature", replaced(byId, endTag, "<a Id=\"x\">evil</a>" + endTag)},
        {"a twin with a reference", replaced(byId, "<a ", "<a Id=\"&#120;\">evil</a><a ")},
        {"a twin behind an error", replaced(byId, "</r>", "<c d=e/><a Id=\"x\">evil</a></r>")},
        {"a twin in an end tag", replaced(byId, "<a ", "<c><d></d <a Id=\"x\">evil</c><a ")},
        {"a twin in an entity", "<!DOCTYPE r [<!ENTITY e '<a Id=\"x\">evil</a>'>]>" + replaced(byId, "<a ", "&e;<a ")},
        {"a twin by default", "<!DOCTYPE r [<!ATTLIST t Id CDATA 'x'>]>" + replaced(byId, "<a ", "<t>evil</t><a ")},
        {"a second document", "<r>evil</r>" + byId},
        {"text before the document", "evil" + whole},
        {"text behind the document", whole + "\n<!-- --> evil"},
        {"a document in a declaration", "<?xml a><r>evil</r>?>" + whole},
        {"a document behind a quote", "<?xml a='?><!-- '?><r>evil</r> -->" + whole},
        {"a document in a style sheet", "<?xml-stylesheet a><r>evil</r>?>" + byId},
        {"a second SignedInfo", replaced(byId, "<ds:SignatureValue",
                                         piece(evil, "<ds:SignedInfo>", "</ds:SignedInfo>") + "<ds:SignatureValue")},
        {"a Reference in an entity",
         "<!DOCTYPE r [<!ENTITY e '" + reference + "'>]>" + replaced(replaced(two, reference, "&e;"), "good", "evil")},
        {"a comment in DigestValue",
         replaced(replaced(byId, "good", "evil"), "<ds:DigestValue>", "<ds:DigestValue><!--" + evilDigest + "-->")},
        {"SignatureX", replaced(whole, endTag, endTag + "<SignatureX/>evil<Signature></Signature>")},
        {"a document in a second signature",
         replaced(whole, endTag, endTag + forgedBehind("<ds:Object><a>evil</a></ds:Object>"))},
        {"an element of a new namespace in a second signature",
         replaced(whole, endTag, endTag + forgedBehind("<s:a xmlns:s='urn:x'>evil</s:a>"))},
        {"an element that only seems to be of XAdES",
         replaced(whole, endTag, endTag + forgedBehind("<s:a xmlns:s='http://uri.etsi.org/01903/v1.3.2#'>evil</s:a>"))},
        {"a property whose name the document has, too",
         replaced(Signer().cover("").sign(replaced(kDoc, "good", "<Number>17</Number>")), endTag,
                  endTag + forgedBehind("<Number xmlns='http://uri.etsi.org/01903/v1.3.2#'>18</Number>"))},
        {"by the name of a property",
         replaced(whole, endTag, endTag + forgedBehind("<ds:Object><City xmlns=''>evil</City></ds:Object>"))},
        {"text beside the elements of a second signature", replaced(whole, endTag, endTag + forgedBehind("evil"))},
        {"in the document's namespace",
         replaced(whole, endTag, endTag + forgedBehind("<ds:Object><a xmlns='urn&#58;p'>evil</a></ds:Object>"))},
        {"in the namespace of another signature's content",
         replaced(
             Signer().cover("").sign(replaced(kDoc, "</r>", "<c>" + forgedBehind("<a xmlns='urn:a'/>") + "</c></r>")),
             endTag + "</r>", endTag + forgedBehind("<a xmlns='urn:a'>evil</a>") + "</r>")},
        {"an entity in a second signature",
         "<!DOCTYPE r [<!ENTITY e '<a>evil</a>'>]>" +
             replaced(whole, endTag, endTag + forgedBehind("<ds:KeyInfo>&e;</ds:KeyInfo>"))},
        {"a namespace by default in a second signature",
         "<!DOCTYPE r [<!ATTLIST q:a xmlns:q CDATA 'urn:p'>]>" +
             replaced(whole, endTag, endTag + forgedBehind("<q:o xmlns:q='urn:q'><q:a>evil</q:a></q:o>"))},
        {"LAU", replaced(whole, "good", "good<LAU>urn:swift:saa:xsd:saa.2.0 evil</LAU>")},
        {"LAU around the signature",
         replaced(whole, signatureIn(whole), "<LAU>urn:swift:saa:xsd:saa.2.0 evil" + signatureIn(whole) + "</LAU>")},
        {"a prefix declared twice", replaced(whole, "\"urn:p\"", "\"urn:p\" xmlns:p=\"urn:evil\"")},
        {"a Document put into another",
         "<x><!--urn:cma:stp:xsd:stp-->evil" + Signer("Document").cover("").sign("<Document a=''/>") + "</x>"},
        {"an unknown hash", replaced(byId, "ecdsa-sha256", "ecdsa-sha224")},
        {"XSLT", replaced(byId, "<ds:Transforms>",
                          "<ds:Transforms><ds:Transform Algorithm=\"http://www.w3.org/TR/1999/REC-xslt-19991116\"/>")},
        {"an entity on a file", "<!DOCTYPE r [<!ENTITY e SYSTEM '/dev/null'>]>" + replaced(byId, "good", "good&e;")},
        {"nested entities",
         "<!DOCTYPE r [<!ENTITY d ''><!ENTITY e '&d;&d;&e;'>]>" + replaced(byId, "good", "good&e;")}};
    const std::string value = "<ds:SignatureValue>", valueEnd = "</ds:SignatureValue>";
    // Each pair is a mark in the document and its replacement. Any change to the text of
    // SignatureValue must count, even where a lenient base64 decoder would pass over the extra
    // characters.
    for (const auto& [name, change] : {std::pair{"before", std::pair{value, value + "AAAA"}},
                                       {"junk", {value, value + "!"}},
                                       {"behind", {valueEnd, "AAAA" + valueEnd}},
                                       {"padding", {valueEnd, "=" + valueEnd}}})
        EXPECT_FALSE(Verifier(replaced(whole, change.first, change.second)).accepts()) << name;
    // Harmless variants that must be accepted, so that the refusals below don't come from mere
    // form: a byte order mark, comments and line breaks around the document, white space in the
    // value, and a Reference in an entity while the text is still good.
    for (const std::string& good :
         {byId, whole, "\xEF\xBB\xBF<!-- -->\n" + whole + "\n", replaced(whole, value, value + "\n &#13;\t"),
          "<?xml version='1.0' ?><!DOCTYPE r [<!ENTITY e '" + reference + "'>]>" + replaced(two, reference, "&e;")})
        EXPECT_TRUE(Verifier(good).accepts());
    for (const auto& [name, doc] : attacks) EXPECT_FALSE(Verifier(doc).accepts()) << name;
}

TEST(XmlVerifying, AcceptsWhatWasSignedInTheFormerForm) {
    // Stored documents signed in an older form, which must go on being accepted. A lone carriage
    // return within the signed word counts as a change like any other.
    for (const char* name : {"invoice", "ubl", "hl7"}) {
        const std::string doc = TempDir::read(std::string(TEST_DATA_DIR "/xml/former/") + name + ".xml");
        EXPECT_TRUE(Verifier(doc).accepts()) << name;
        EXPECT_FALSE(Verifier(replaced(doc, "good", "evil")).accepts()) << name;
        EXPECT_FALSE(Verifier(replaced(doc, "good", "go\rod")).accepts()) << name;
    }
}

TEST(XmlVerifying, RefusesAlgorithmsThatItDoesNotKnow) {
    const std::string doc = Signer().cover("x", "C14N", "sha1").sign(kDoc);
    EXPECT_TRUE(Verifier(doc).VerifyReferenceDigest(0));
    // The unknown names are close to the known ones, and the last merely continues a known name,
    // so a comparison by prefix or by part would let it through.
    for (const auto& [known, unknown] : {std::pair{"xmldsig#sha1", "xmldsig#sha0"},
                                         {"/TR/2001/REC-xml-c14n-20010315", "/2010/xml-c14n2"},
                                         {"/2001/10/xml-exc-c14n#", "/2001/10/xml-exc-c14n#Other"}})
        EXPECT_FALSE(Verifier(replaced(doc, known, unknown)).VerifyReferenceDigest(0)) << unknown;

    // Their signatures may be right, and mustn't be called forgeries.
    Signer withFile;
    withFile.AddExternalFileRef(X("o"), X("/dev/null"), X("sha256"), X());
    // The reference to outside data has no Transforms. An empty one is put in so that the loop
    // below has a place to insert its transform.
    const std::string external =
        replaced(withFile.sign(kDoc), "><ds:DigestMethod", "><ds:Transforms></ds:Transforms><ds:DigestMethod");
    ClsBinData encoded;
    encoded.m_data.appendStr("aGk=");
    for (const auto& [signedDoc, algorithm, cause] :
         {std::tuple{doc, "TR/1999/REC-xpath-19991116", "cause: The signature's XPath isn't supported"},
          {doc, "TR/1999/REC-xslt-19991116", "xslt-19991116\" names no transform that is known here.\n  --"},
          {external, "2000/09/xmldsig#base64", "base64\" names no transform for data outside the document"}}) {
        Verifier verifier(replaced(signedDoc, "<ds:Transforms>",
                                   "<ds:Transforms><ds:Transform Algorithm=\"http://www.w3.org/" +
                                       std::string(algorithm) + "\"><ds:XPath>not(self::c)</ds:XPath></ds:Transform>"));
        // Needed for the outside reference, so that it fails because of its transform and not
        // because its data is lacking.
        verifier.SetRefDataBd(0, encoded);
        EXPECT_FALSE(verifier.accepts());
        EXPECT_TRUE(has(lastErrorText(verifier), cause)) << lastErrorText(verifier);
    }
    const std::string onSecp112 =
        "<ds:KeyInfo><ds:X509Data><ds:X509Certificate>"
        "MIHHMIGTAhQFGLfq/7gk122vguojJly8xQPM/DAJBgcqhkjOPQQBMAwxCjAIBgNVBAMMAXgwIBcNMjYxMjI4MDU1MjQ2WhgPMjA1MTA4MTkw"
        "NTUyNDZaMAwxCjAIBgNVBAMMAXgwMjAQBgcqhkjOPQIBBgUrgQQABgMeAAQqeztkLiqMUsUHYkvvfgvF+RXTsxsXBGe6xb+xMAkGByqGSM49"
        "BAEDJAAwIQIOU6Ch98Wv1aAABJq3ZC0CDwCb9uASM6sz6tTcznAN8A==</ds:X509Certificate></ds:X509Data></ds:KeyInfo>";
    // The certificate parses, but its key can't be used here. The log must say so instead of
    // calling the signature wrong.
    Verifier unknownCurve(replaced(doc, piece(doc, "<ds:KeyInfo>", "</ds:KeyInfo>"), onSecp112));
    EXPECT_FALSE(unknownCurve.accepts());
    EXPECT_TRUE(has(lastErrorText(unknownCurve), "cause: The signer's key is of a kind, or on a curve"));
}

TEST(XmlVerifying, CanonicalFormsGoByTheirNames) {
    const X xml("<r xmlns:a='u' xml:id=' x'/>");
    // Exclusive canonicalization drops the declaration of a, because nothing uses that prefix. The
    // space in xml:id stays in both forms.
    const char *const inclusive = "<r xmlns:a=\"u\" xml:id=\" x\"></r>", *const exclusive = "<r xml:id=\" x\"></r>";
    // An empty or unknown name, such as C14M, means inclusive here. Signing is stricter and
    // refuses C14M.
    for (const auto& [name, form] : {std::pair("", inclusive),
                                     {"1.0", inclusive},
                                     {"c14n_11", inclusive},
                                     {"C14M", inclusive},
                                     {"exclusive", exclusive},
                                     {"exc-c14n", exclusive}}) {
        XString out;
        EXPECT_TRUE(ClsXmlDSig().CanonicalizeXml(xml, X(name), false, out));
        EXPECT_STREQ(out.getUtf8(), form) << name;
    }
}

TEST(XmlVerifying, TheTreeReadsTheDocumentThatIsSigned) {
    // Each DOCTYPE hides a complete evil document behind some > signs, in a comment, an entity
    // value, a system identifier or a processing instruction. A reader that ends the declaration
    // at the first > would take that for the document.
    for (const char* docType : {"<!DOCTYPE r [<!-- >>><r>evil</r> -->]>", "<!DOCTYPE r [<!ENTITY e '>>><r>evil</r>'>]>",
                                "<!DOCTYPE r SYSTEM '><r>evil</r>'>", "<!DOCTYPE r [<?p >>><r>evil</r>?>]>"}) {
        ClsXml tree;
        tree.LoadXml(X(docType + std::string("<r>good</r>")));
        EXPECT_TRUE(tree.contentEquals("good")) << docType;
    }
}

TEST(XmlVerifying, RefusesBytesThatCanBeReadInTwoWays) {
    const auto declared = [](const std::string& charset) { return "<?xml version='1.0' encoding='" + charset + "'?>"; };
    // Loads raw bytes, so the declared encoding decides how they are read. Verifier takes a string
    // that is already decoded.
    const auto acceptsBytes = [](const std::string& text) {
        ClsBinData bytes;
        bytes.m_data.append(text.data(), static_cast<unsigned int>(text.size()));
        ClsXmlDSig verifier;
        verifier.LoadSignatureBd(bytes);
        return verifier.VerifySignature(true);
    };
    const std::string letter = "\xC3\xA9", doc = Signer().cover("").sign("<r>" + letter + "</r>");
    EXPECT_TRUE(acceptsBytes("\xEF\xBB\xBF" + declared("utf-8") + doc));
    // The byte E9 is the same letter in ISO 8859-1. The digest is made over the canonical form,
    // which is UTF-8, so the signature still holds.
    EXPECT_TRUE(acceptsBytes(declared("iso-8859-1") + replaced(doc, letter, "\xE9")));
    // Once the text has been decoded, the encoding in its declaration no longer matters.
    for (const char* charset : {"iso-8859-1", "utf-16", "shift_jis", "iso-2022-jp", "euc-kr", "gb18030", "ibm037"})
        EXPECT_TRUE(Verifier(declared(charset) + doc).accepts()) << charset;
    // The tree takes what is valid as UTF-8 for that, whatever is declared.
    EXPECT_FALSE(acceptsBytes(declared("iso-8859-1") +
                              replaced(Signer().cover("").sign("<r>\xC3\x83\xC2\xA9</r>"), "\x83\xC2", "")));

    // A comment for one reader is a document for the other.
    const std::string plain = Signer().cover("").sign("<r>good</r>");
    // In UTF-7 a plus sign is written +-, so the pluses in the signature's base64 are rewritten to
    // come out unchanged after decoding.
    EXPECT_FALSE(acceptsBytes(declared("utf-7") + "+ADwAIQAtAC0-<r>evil</r>-->" +
                              std::regex_replace(plain, std::regex("\\+"), "+-")));
    ClsXmlDSig verifier;
    verifier.LoadSignature(X(declared("utf-7") + "<!-- +AC0ALQA+-<r>evil</r> -->" + plain));
    EXPECT_FALSE(verifier.VerifySignature(true));
}

TEST(SlowXmlVerifying, ASmallDocumentCannotAskForEndlessWork) {
    std::string marked;
    // The signer sees only one marked element, and the document is blown up afterwards. With
    // 50,000 marked elements and an attribute of a million characters, reading the attribute again
    // for each would come to 50 billion characters.
    for (int i = 0; i < 50000; ++i) marked += "<e authenticate='true'/>";
    const std::string doc = Signer().cover("EBICS").sign("<r><e authenticate='true'/></r>");
    Verifier verifier(replaced(doc, "<r>", "<r a='" + std::string(1000000, 'a') + "'>" + marked));
    EXPECT_FALSE(verifier.accepts());
    EXPECT_TRUE(has(lastErrorText(verifier), "too much work"));
    // The signature over SignedInfo is small and can still be checked, since false leaves out the
    // references.
    EXPECT_TRUE(verifier.VerifySignature(false));
}

TEST(XmlVerifying, OnceTheCallerHasAKeyOnlyHisCount) {
    Signer attacker;
    attacker.SetPrivateKey(*keyOf('b'));
    const std::string forged = attacker.cover("x").sign(kDoc);
    Verifier verifier(forged);
    // Without a key from the caller, the key that the signature brings is used, so anybody's
    // signature passes.
    EXPECT_TRUE(verifier.accepts());
    // The call fails, yet from here on the verifier must not go back to the key in the signature.
    // A caller who overlooks the result would otherwise accept any signer.
    EXPECT_FALSE(verifier.SetHmacKey(X("???"), X("base64")));
    EXPECT_FALSE(verifier.accepts()) << "a key that didn't decode";
    // The hexadecimal form of the text key, the same HMAC key that the generator gets below.
    verifier.SetHmacKey(X("6b6579"), X("hex"));
    EXPECT_FALSE(verifier.accepts());

    ClsXmlDSigGen generator;
    XString out;
    generator.put_SigLocation(X("r"));
    generator.AddSameDocRef(X("x"), X("sha256"), X(), X(), X());
    // No key has been set, so nothing is signed.
    EXPECT_FALSE(generator.CreateXmlDSig(X(kDoc), out));
    ASSERT_TRUE(generator.SetHmacKey(X("key"), X("ascii")) && generator.CreateXmlDSig(X(kDoc), out));
    verifier.LoadSignature(out);
    EXPECT_TRUE(verifier.accepts());
    const std::string value = piece(out.getUtf8(), "<ds:SignatureValue>", "</");
    // Keeps the start tag of 19 characters and 16 characters of base64, which is 12 bytes of the
    // MAC. Comparing only the bytes that are there would accept it.
    verifier.LoadSignature(X(replaced(out.getUtf8(), value, value.substr(0, 19 + 16) + "</")));
    EXPECT_FALSE(verifier.accepts()) << "a shortened MAC";

    // An empty key takes back the one set before, and the key in the signature counts again.
    verifier.SetHmacKey(X(), X("hex"));
    verifier.LoadSignature(X(forged));
    EXPECT_TRUE(verifier.accepts());
    // The forged document was signed with key b, so it fails once key a is demanded. What Signer
    // makes by itself is signed with a.
    verifier.SetPublicKey(*Ref<ClsPublicKey>(keyOf('a')->GetPublicKey()));
    EXPECT_FALSE(verifier.accepts());
    const std::string good = Signer().cover("x").sign(kDoc);
    verifier.LoadSignature(X(good));
    EXPECT_TRUE(verifier.accepts());
    verifier.LoadSignature(X(attacker.sign(good)));
    EXPECT_TRUE(verifier.accepts(0) && verifier.accepts(1)) << "The other signature goes on with the key it brings.";
}

TEST(XmlSigning, AnHmacKeyIsEncodedOrATextInACharset) {
    const char* const kBase64 = "b1e72b7ad972";
    // An encoding that names a charset turns the key's text into bytes. Otherwise the text is
    // decoded, and empty or unknown names mean base64: the 8 letters of secretly give 8 bytes as
    // text but 6 bytes as base64.
    for (const auto& [key, encoding, bytes] : {std::tuple{"secretly", "UTF-8", "7365637265746c79"},
                                               {"süß", "iso-8859-1", "73fcdf"},
                                               {"secretly", "base64", kBase64},
                                               {"secretly", "b64", kBase64},
                                               {"secretly", "none", kBase64},
                                               {"secretly", "64", kBase64},
                                               {"secretly", "", kBase64}}) {
        ClsXmlDSigGen generator;
        XString out;
        generator.put_SigLocation(X("r"));
        generator.AddSameDocRef(X("x"), X("sha256"), X(), X(), X());
        ASSERT_TRUE(generator.SetHmacKey(X(key), X(encoding)) && generator.CreateXmlDSig(X(kDoc), out)) << encoding;
        Verifier verifier(out.getUtf8());
        ASSERT_TRUE(verifier.SetHmacKey(X(bytes), X("hex")));
        EXPECT_TRUE(verifier.accepts()) << encoding;
        // 999 doesn't fit into a byte, so setting the key fails. The second half is evaluated just
        // because of that, and shows that the earlier key isn't used in its place.
        EXPECT_FALSE(generator.SetHmacKey(X("107,999"), X("declist")) || generator.CreateXmlDSig(X(kDoc), out));
    }
}

TEST(XmlVerifying, AReferenceThatFailsDoesNotSpoilTheNext) {
    // Reference 0 is x and reference 1 is y. In canonical order z, which has no namespace, comes
    // before p:b, so a different order left over from the failed reference would change the digest
    // of y.
    const std::string doc = Signer().cover("x").cover("y").sign(replaced(kDoc, "<b ", "<b p:b='' z='' "));
    Verifier verifier(replaced(doc, "good", "evil"));
    EXPECT_FALSE(verifier.VerifyReferenceDigest(0));
    EXPECT_TRUE(verifier.VerifyReferenceDigest(1));
    // The second reference must fit at the first attempt, not after another round with different
    // settings.
    EXPECT_FALSE(has(lastErrorText(verifier), "Retry"));
}

TEST(Xades, TheSigningTime) {
    // Each list of behaviors goes with the form of the time it must give. The adjustment of
    // 1,500,000,000 seconds goes back about 47 and a half years, so the year begins with 19 as
    // long as the clock is before 2047.
    const std::pair<const char*, const char*> cases[] = {
        {"", R"(>20\d\d-\d\d-\d\dT\d\d:\d\d:\d\dZ<)"},
        {"NoReplaceSigningTime,FullLocalSigningTime", R"(:\d\d\.\d{3}[+-]\d\d:\d\d<)"},
        {"LocalSigningTime,SigningTimeAdjust-1500000000", R"(>19\d\d-.*:\d\d[+-]\d\d:\d\d<)"},
        {"KeepSigningTime", ">TO BE GENERATED<"}};
    for (const auto& [behaviors, pattern] : cases) {
        Signer signer("r", behaviors);
        signer.AddObject(X(), X(kXadesTemplate), X(), X());
        // This object only mentions SignatureProperties in its text. It must come through
        // unchanged, markup included.
        signer.AddObject(X(), X("about SignatureProperties <b>too</b>"), X(), X());
        signer.AddObjectRef(X("props"), X("sha256"), X("C14N"), X(), X());
        const std::string doc = signer.sign(kDoc);
        EXPECT_TRUE(std::regex_search(piece(doc, "<xades:SigningTime", "</"), std::regex(pattern))) << doc;
        EXPECT_TRUE(has(doc, ">about SignatureProperties <b>too</b><"));
        EXPECT_TRUE(Verifier(doc).accepts());
    }
}

TEST(SlowXmlVerifying, MutatedDocumentsThatVerifyStillSayTheSame) {
    const std::string good = Signer("r", "NotAncestorSelfSignature").cover("").cover("x").sign(kDoc);
    // The pieces are those that open, close or hide markup, besides a second element with the Id
    // x, so that damage often shifts what counts as an element.
    Mutations damaged(6000, {"", "<", ">", "/", "\"", "&", "<!--", "-->", "<![CDATA[", "]]>", "<?xml ", "?>",
                             "<a Id='x'>", "</a>", "<!DOCTYPE r [", "]>"});
    damaged.m_most = 3;
    while (damaged.next()) {
        const std::string doc = damaged.copyOf(good);
        Verifier verifier(doc);
        // The result isn't used. The call is there to send the damaged document through this path
        // as well.
        const Ref<ClsXml> keyInfo(verifier.GetKeyInfo());
        // Being refused is fine for a damaged document. Only one that still verifies has to prove
        // that a reader finds the same text in it.
        if (!verifier.VerifySignature(true)) continue;
        ClsXml tree;
        XString content;
        EXPECT_TRUE(tree.LoadXml(X(doc)) && tree.GetChildContent(X("a"), content) && content.equalsUtf8("good")) << doc;
    }
}

}  // namespace
