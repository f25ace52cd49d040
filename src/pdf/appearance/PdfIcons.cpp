#include "pdf/appearance/PdfIcons.h"

#include <initializer_list>

#include "core/strings/chars/CStrings.h"
#include "pdf/syntax/PdfSyntax.h"

// Draws in hundredths of the icon's width and height. No shapes overlap, and holes run the other way round, so that
// both fill rules give the same picture.
class PdfIcon::Pen {
  public:
    struct Point {
        double x, y;
    };
    struct Box {
        double left, top, width, height;
    };

    Pen(const PdfIcon& icon, PdfSyntax& out)
        : m_out(out), m_unitX(icon.height * icon.pixelWidth / icon.pixelHeight / 100), m_unitY(icon.height / 100) {}

    // The points are hundredths of the box.
    void polygon(std::initializer_list<Point> points, const Box& box = {0, 0, 100, 100}) {
        const char* op = "m\n";
        for (const Point& point : points) {
            put({box.left + point.x * box.width / 100, box.top + point.y * box.height / 100});
            m_out.add(std::exchange(op, "l\n"));
        }
        m_out.add("h\n");
    }
    void bar(const Box& box) { polygon({{0, 0}, {100, 0}, {100, 100}, {0, 100}}, box); }
    void check(const Box& box) { polygon({{0, 58}, {15, 42}, {36, 65}, {84, 0}, {100, 14}, {38, 100}}, box); }
    void cross(const Box& box) {
        polygon({{0, 16},
                 {16, 0},
                 {50, 34},
                 {84, 0},
                 {100, 16},
                 {66, 50},
                 {100, 84},
                 {84, 100},
                 {50, 66},
                 {16, 100},
                 {0, 84},
                 {34, 50}},
                box);
    }
    void ring() {
        circle(50, 1);
        circle(42, -1);
    }
    // With its top right corner turned down.
    void sheet() {
        polygon({{0, 0}, {70, 0}, {100, 25}, {100, 100}, {0, 100}});
        polygon({{6, 5}, {6, 95}, {94, 95}, {94, 30}, {64, 30}, {64, 5}});
    }
    void frame() {
        bar({0, 0, 100, 100});
        polygon({{0, 0}, {0, 100}, {100, 100}, {100, 0}}, {6, 7, 88, 86});
    }
    void writing(std::initializer_list<double> lengths, double top) {
        for (const double length : lengths) bar({16, std::exchange(top, top + 11), length, 4});
    }

  private:
    void put(Point point) {
        m_out.add(PdfSyntax::Decimal{point.x * m_unitX}, ' ', PdfSyntax::Decimal{point.y * m_unitY}, ' ');
    }

    // Four Bézier curves around the centre.
    void circle(double radius, int direction) {
        constexpr double kHandle = 0.5523;
        Point from = {radius, 0};
        put({50 + from.x, 50});
        m_out.add("m\n");
        for (int quarter = 0; quarter < 4; ++quarter) {
            const Point to = {-direction * from.y, direction * from.x};
            put({50 + from.x + kHandle * to.x, 50 + from.y + kHandle * to.y});
            put({50 + to.x + kHandle * from.x, 50 + to.y + kHandle * from.y});
            put({50 + to.x, 50 + to.y});
            m_out.add("c\n");
            from = to;
        }
        m_out.add("h\n");
    }

    PdfSyntax& m_out;
    const double m_unitX, m_unitY;
};

namespace {

using Pen = PdfIcon::Pen;
using Mark = void (Pen::*)(const Pen::Box&);
constexpr Mark kCheck = &Pen::check, kCross = &Pen::cross;

void ring(Pen& pen) { pen.ring(); }
void wholeCheck(Pen& pen) { pen.check({0, 0, 100, 100}); }

template <Mark mark>
void inRing(Pen& pen) {
    (pen.*mark)({27, 28, 46, 45});
}

template <Mark mark>
void stamp(Pen& pen) {
    pen.frame();
    (pen.*mark)({27, 22, 46, 56});
}

template <Mark mark>
void application(Pen& pen) {
    pen.sheet();
    pen.writing({36, 36}, 16);
    pen.writing({68, 68}, 38);
    (pen.*mark)({46, 60, 36, 29});
}

template <Mark mark>
void document(Pen& pen) {
    pen.sheet();
    pen.writing({36, 36}, 16);
    (pen.*mark)({24, 42, 52, 44});
}

template <Mark mark>
void result(Pen& pen) {
    pen.sheet();
    (pen.*mark)({20, 38, 60, 47});
}

void acceptedDocument(Pen& pen) {
    pen.sheet();
    pen.check({16, 22, 42, 34});
    pen.writing({68, 68, 44}, 62);
}

void penAndLine(Pen& pen) {
    pen.polygon({{84, 0}, {100, 18}, {91, 28}, {75, 10}});
    pen.polygon({{72, 13}, {88, 31}, {52, 72}, {30, 80}, {36, 54}});
    pen.polygon({{0, 78}, {11, 58}, {17, 76}, {26, 79}, {24, 85}, {13, 81}, {10, 71}, {4, 82}});
    pen.bar({0, 93, 100, 7});
}

constexpr char kBlack[] = "0 0 0", kGreen[] = "0.00392157 0.65098 0.00392157", kGrey[] = "0.235294 0.235294 0.235294";
constexpr char kLightRed[] = "1 0.254902 0.254902";

constexpr PdfIcon kIcons[] = {
    {"green-check-green-circle", 88.29, 492, 492, "f", {{kGreen, inRing<kCheck>}, {kGreen, ring}}},
    {"application-approved", 92.16, 430, 512, "f*", {{kBlack, application<kCheck>}, {}}},
    {"application-rejected", 92.16, 430, 512, "f*", {{kBlack, application<kCross>}, {}}},
    {"document-accepted", 92.16, 454, 512, "f*", {{kBlack, acceptedDocument}, {}}},
    {"approved", 73.14, 512, 408, "f*", {{"0.227451 0.686275 0.235294", stamp<kCheck>}, {}}},
    {"blue-check-mark", 82.32, 512, 458, "f*", {{"0.203922 0.572549 0.964706", wholeCheck}, {}}},
    {"green-check-mark", 82.32, 512, 458, "f*", {{kGreen, wholeCheck}, {}}},
    {"green-check-grey-circle",
     92.1525,
     512,
     512,
     "f",
     {{"0.223529 0.709804 0.290196", inRing<kCheck>}, {kGrey, ring}}},
    {"red-x-red-circle", 92.159, 512, 512, "f", {{kLightRed, inRing<kCross>}, {kLightRed, ring}}},
    {"red-x-grey-circle", 92.1525, 512, 512, "f", {{"1 0 0", inRing<kCross>}, {kGrey, ring}}},
    {"rejected", 84.615, 512, 472, "f*", {{"0.937255 0.254902 0.211765", stamp<kCross>}, {}}},
    {"result-pass", 92.16, 402, 512, "f", {{kBlack, result<kCheck>}, {}}},
    {"result-failure", 92.16, 402, 512, "f", {{kBlack, result<kCross>}, {}}},
    {"signature", 80.9625, 512, 450, "f*", {{kBlack, penAndLine}, {}}},
    {"document-check", 92.16, 438, 512, "f", {{kBlack, document<kCheck>}, {}}},
    {"document-x", 92.16, 438, 512, "f", {{kBlack, document<kCross>}, {}}},
};

}  // namespace

const PdfIcon* PdfIcon::find(const char* name) {
    for (const PdfIcon& icon : kIcons) {
        if (zvStrEqualsIgnoreCase(icon.name, name)) return &icon;
    }
    return nullptr;
}

void PdfIcon::appendOperators(PdfSyntax& out) const {
    Pen pen(*this, out);
    for (const Layer& layer : layers) {
        if (!layer.colour) continue;
        out.add(layer.colour, " rg\n");
        layer.draw(pen);
        out.add(fillOperator, '\n');
    }
}
