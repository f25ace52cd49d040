#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "Json.h"
#include "support/Texts.h"

namespace {

// One document, a handle a thread: each edits, emits or lets go of what the others use.
TEST(JsonThreads, ShareADocument) {
    static constexpr int kRounds = 300;
    JsonObject root = jsonObject(R"({"a":{"list":[]},"b":{"n":0}})");
    JsonObject a(root->ObjectAt(0)), other(root->GetDocRoot());
    std::atomic<bool> ok{true};

    std::thread editor([&a] {
        for (int i = 0; i < kRounds; ++i) {
            a->UpdateString(x("list[]"), x("a text that needs memory"));
            a->UpdateNewObject(x("child.grandchild"));
            if (i % 50 == 0) a->UpdateNewArray(x("list"));
            JsonObject child(a->ObjectOf(x("child")));
            a->Delete(x("child"));
            if (child) child->AppendInt(x("late"), 1);
        }
    });
    std::thread emitter([&root, &ok] {
        for (int i = 0; i < kRounds; ++i) {
            std::string text = emitted(root);
            if (text.front() != '{' || text.back() != '}') ok = false;
            JsonObject copy(root->Clone());
            if (!copy || copy->get_Size() < 1) ok = false;
        }
    });
    std::thread copier([&a, &other] {
        for (int i = 0; i < kRounds; ++i) {
            other->AppendObjectCopy(x("copy"), *a);
            JsonObject found(other->FindObjectWithMember(x("grandchild")));
            other->Delete(x("copy"));
        }
    });
    std::thread reverse([&a, &other] {
        for (int i = 0; i < kRounds; ++i) {
            JsonObject mine = jsonObject(R"({"x":1})");
            a->AppendObjectCopy(x("in"), *other);
            a->Delete(x("in"));
            mine->appendCopyMembers(*a, mine->mlog());
        }
    });
    editor.join();
    emitter.join();
    copier.join();
    reverse.join();
    EXPECT_TRUE(ok);
}

// The last two handles are released at the same time.
TEST(JsonThreads, ReleaseADocument) {
    for (int i = 0; i < 200; ++i) {
        JsonObject first = jsonObject(R"({"a":{"b":"a text that needs memory"}})");
        JsonObject second(first->ObjectAt(0));
        std::thread other([&second] { second.reset(); });
        first.reset();
        other.join();
    }
}

}  // namespace
