// The state of a Haar stage: the number of classifiers, then the classifiers in the order in which their values are
// added, then the rectangles. It holds no pointers and nothing that depends on an image. `Value` is float or int32_t.
#pragma once

#include "frame/image.h"

#include <algorithm>
#include <span>

namespace qor::detect {

template<class Value>
struct Rectangle
{
    QoriRegion region; // as `cornersOf` takes it
    Value weight;
};

template<class Value>
struct Classifier
{
    int32_t index; // in the caller's arrays
    int32_t firstRectangle, rectangleCount;
    bool isTilted;
    Value threshold, ifBelow, otherwise;
};

// A view of the state in the caller's block. A block of zeros holds a stage without classifiers.
template<class Value>
class Stage
{
public:
    std::span<Classifier<Value>> classifiers;

    explicit Stage(const QoriHaarStageState* state)
    {
        Workspace block(const_cast<QoriHaarStageState*>(state));
        const int32_t length = *block.take<int32_t>(1);
        classifiers = {block.take<Classifier<Value>>(length), size_t(length)};
        rectangles = block.rest<Rectangle<Value>>();
    }
    // Makes room for classifiers that are yet to be written.
    static Stage start(QoriHaarStageState* state, int32_t length)
    {
        *Workspace(state).take<int32_t>(1) = length;
        return Stage(state);
    }

    std::span<Rectangle<Value>> rectanglesOf(const Classifier<Value>& classifier) const
    {
        return {rectangles + classifier.firstRectangle, size_t(classifier.rectangleCount)};
    }

    // How far the corners reach to the right and down.
    QoriRegionSize window() const
    {
        QoriRegionSize size = {0, 0};
        for (const auto& classifier : classifiers)
            for (const auto& [r, weight] : rectanglesOf(classifier)) {
                size.width = std::max(size.width, r.x + r.width);
                size.height = std::max(size.height, r.y + r.height + (classifier.isTilted ? r.width : 0));
            }
        return size;
    }

private:
    Rectangle<Value>* rectangles;
};

} // namespace qor::detect
