#include <gtest/gtest.h>

#include <memory>

#include "zelvane/ZvEmailBundleU.h"
#include "zelvane/ZvEmailU.h"
#include "zelvane/ZvString.h"

namespace {

const uint16_t* u(const char16_t* text) { return reinterpret_cast<const uint16_t*>(text); }
std::u16string text(const uint16_t* result) { return result ? reinterpret_cast<const char16_t*>(result) : u"(null)"; }

TEST(Email, ComposedStoredAndReadAgain) {
    ZvEmailU email, other;
    email.put_Subject(u(u"Grüße"));
    email.put_Body(u(u"日本"));
    ASSERT_TRUE(email.AddStringAttachment(u(u"a.txt"), u(u"text")));
    ZvEmailBundleU bundle;
    ASSERT_TRUE(bundle.AddEmail(email));
    const std::unique_ptr<ZvEmailU> stored(bundle.GetEmail(0));
    ASSERT_TRUE(stored && other.SetFromMimeText(stored->getMime()));
    EXPECT_EQ(text(other.subject()) + text(other.body()) + text(other.getAttachmentFilename(0)), u"Grüße日本a.txt");
    EXPECT_EQ(text(other.getAttachmentFilename(1)), u"(null)");
}

TEST(Email, FormatFlowedIsSwitchedForAll) {
    ZvEmailU email;
    for (const char16_t* keywords : {u"NO_FORMAT_FLOWED", u""}) {
        email.put_UncommonOptions(u(keywords));
        ZvEmailU flowed;
        ASSERT_TRUE(flowed.SetFromMimeText(u(u"Content-Type: text/plain; format=flowed\r\n\r\na \r\nb")));
        EXPECT_EQ(text(flowed.getMime()).find(u"flowed") == std::u16string::npos, *keywords != 0);
        EXPECT_EQ(text(ZvEmailU().getMime()).find(u"flowed"), std::u16string::npos);
    }
}

}  // namespace
