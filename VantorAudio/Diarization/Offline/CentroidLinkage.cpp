#include "VantorAudio/Diarization/Offline/CentroidLinkage.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Tasks/Cancellation.h"

#include <cmath>
#include <exception>
#include <limits>
#include <new>
#include <numeric>
#include <span>
#include <stdexcept>
#include <utility>
#include <vector>

namespace vantor {
namespace {

/// A binary heap of node ids with the smallest key on top. A node's key is the squared distance to its
/// nearest neighbour with a lower id. The order of equal keys decides which of several equally distant pairs
/// merges first, so every comparison below affects the result.
class binary_min_heap {
public:
    /// Starts with the nodes to which the `keys` belong. Leaves out node 0: it has no neighbour with a lower
    /// id, so its key means nothing. `nodes` is the number of nodes that there will ever be.
    binary_min_heap(std::vector<double> keys, std::size_t nodes)
        : keys_(std::move(keys)), nodeAt_(keys_.size() - 1), positionOf_(nodes) {
        keys_.resize(nodes);
        const std::size_t count = nodeAt_.size();
        for (std::size_t i = 0; i < count; ++i) {
            nodeAt_[i] = i + 1;
            positionOf_[i + 1] = i;
        }
        for (std::size_t position = count / 2; position-- > 0;) siftDown(position);
    }

    std::size_t top() const { return nodeAt_.front(); }
    double key(std::size_t node) const { return keys_[node]; }

    void increaseTop(double key) {
        keys_[top()] = key;
        siftDown(0);
    }

    void remove(std::size_t node) {
        const std::size_t position = positionOf_[node], last = nodeAt_.back();
        nodeAt_.pop_back();
        if (last != node) place(last, position, keys_[node]);
    }

    void replace(std::size_t node, std::size_t successor, double key) {
        keys_[successor] = key;
        place(successor, positionOf_[node], keys_[node]);
    }

private:
    /// Puts a node at a position where the key was `formerKey`, then restores the order of the heap.
    void place(std::size_t node, std::size_t position, double formerKey) {
        nodeAt_[position] = node;
        positionOf_[node] = position;
        if (keys_[node] <= formerKey)
            siftUp(position);
        else
            siftDown(position);
    }

    double keyAt(std::size_t position) const { return keys_[nodeAt_[position]]; }

    void swap(std::size_t a, std::size_t b) {
        std::swap(nodeAt_[a], nodeAt_[b]);
        positionOf_[nodeAt_[a]] = a;
        positionOf_[nodeAt_[b]] = b;
    }

    void siftUp(std::size_t position) {
        while (position > 0) {
            const std::size_t parent = (position - 1) / 2;
            if (!(keyAt(position) < keyAt(parent))) return;
            swap(position, parent);
            position = parent;
        }
    }

    void siftDown(std::size_t position) {
        for (;;) {
            std::size_t smallest = position;
            for (const std::size_t child : {2 * position + 1, 2 * position + 2})
                if (child < nodeAt_.size() && keyAt(child) < keyAt(smallest)) smallest = child;
            if (smallest == position) return;
            swap(position, smallest);
            position = smallest;
        }
    }

    std::vector<double> keys_;            // by node
    std::vector<std::size_t> nodeAt_;     // by position
    std::vector<std::size_t> positionOf_; // by node
};

/// The centroids of all nodes. The first n nodes are the points, and each merge creates another node.
class CentroidDissimilarity {
public:
    CentroidDissimilarity(const double* points, std::size_t n, std::size_t dim)
        : points_(points), n_(n), dim_(dim), centroids_((n - 1) * dim), sizes_(2 * n - 1, 1) {}

    double squaredDistance(std::size_t a, std::size_t b) const {
        const double distance = platform::squaredDistance(centroid(a), centroid(b));
        if (std::isnan(distance)) throw std::domain_error("distance is not a number");
        return distance;
    }

    void merge(std::size_t a, std::size_t b, std::size_t node) {
        const auto first = centroid(a), second = centroid(b);
        double* merged = &centroids_[(node - n_) * dim_];
        const double sizeA = sizes_[a], sizeB = sizes_[b];
        for (std::size_t i = 0; i < dim_; ++i)
            merged[i] = (sizeA * first[i] + sizeB * second[i]) / (sizeA + sizeB);
        sizes_[node] = sizeA + sizeB;
    }

    double size(std::size_t node) const { return sizes_[node]; } ///< number of points in a node

private:
    std::span<const double> centroid(std::size_t node) const {
        return {node < n_ ? points_ + node * dim_ : &centroids_[(node - n_) * dim_], dim_};
    }

    const double* points_;
    std::size_t n_, dim_;
    std::vector<double> centroids_; ///< of the merged nodes only, because a point is its own centroid
    std::vector<double> sizes_;     ///< of all nodes
};

/// The nodes not merged yet, in ascending order.
class ActiveNodes {
public:
    explicit ActiveNodes(std::size_t nodes) : next_(nodes + 1), previous_(nodes + 1), active_(nodes, 1) {
        std::iota(next_.begin(), next_.end(), 1);
        for (std::size_t i = 1; i <= nodes; ++i) previous_[i] = i - 1;
    }

    std::size_t first() const { return first_; }
    std::size_t next(std::size_t node) const { return next_[node]; }
    bool contains(std::size_t node) const { return active_[node]; }

    void remove(std::size_t node) {
        active_[node] = 0;
        if (node == first_)
            first_ = next_[node];
        else
            next_[previous_[node]] = next_[node];
        previous_[next_[node]] = previous_[node];
    }

private:
    std::size_t first_ = 0;
    std::vector<std::size_t> next_, previous_;
    std::vector<char> active_;
};

struct Neighbour {
    std::size_t node = 0;
    double distance = std::numeric_limits<double>::infinity();
};

/// Merges the closest pair until one node is left. `nearestOf` holds each node's nearest neighbour among the
/// active nodes with lower ids. New nodes get the highest ids, so another neighbour is only needed once the
/// nearest one has been merged itself. It is searched for when the node reaches the top of the heap.
void linkCentroids(const double* points, std::size_t n, std::size_t dim, double* output) {
    CentroidDissimilarity nodes(points, n, dim);
    ActiveNodes active(2 * n - 1);
    const auto nearestBefore = [&](std::size_t node) {
        platform::checkCancellation();
        Neighbour nearest{active.first()};
        for (std::size_t other = active.first(); other < node; other = active.next(other)) {
            const double distance = nodes.squaredDistance(node, other);
            if (distance < nearest.distance) nearest = {other, distance};
        }
        return nearest;
    };

    std::vector<std::size_t> nearestOf(2 * n - 1);
    std::vector<double> keys(n); // squared distances; the heap ignores that of node 0
    for (std::size_t node = 1; node < n; ++node) {
        const Neighbour nearest = nearestBefore(node);
        nearestOf[node] = nearest.node;
        keys[node] = nearest.distance;
    }
    binary_min_heap heap(std::move(keys), 2 * n - 1);

    for (std::size_t node = n; node < 2 * n - 1; ++node) {
        while (!active.contains(nearestOf[heap.top()])) {
            const Neighbour nearest = nearestBefore(heap.top());
            nearestOf[heap.top()] = nearest.node;
            heap.increaseTop(nearest.distance);
        }
        const std::size_t later = heap.top(), earlier = nearestOf[later];
        active.remove(later);
        // The heap has all active nodes except the first one, which has no neighbour with a lower id. If the
        // first node is merged, the next active node becomes the first, and has to leave the heap.
        const bool isFirstMerged = earlier == active.first();
        active.remove(earlier);
        const std::size_t leavesHeap = isFirstMerged ? active.first() : earlier;

        *output++ = double(earlier);
        *output++ = double(later);
        *output++ = std::sqrt(heap.key(later));
        *output++ = nodes.size(later) + nodes.size(earlier);

        if (node == 2 * n - 2) return;
        nodes.merge(later, earlier, node);
        const Neighbour nearest = nearestBefore(node);
        nearestOf[node] = nearest.node;
        heap.remove(leavesHeap);
        heap.replace(later, node, nearest.distance);
    }
}

} // namespace

int fastcluster_compute_centroid_linkage(const double* points, std::size_t n, std::size_t dim, double* output,
                                         std::size_t capacity) noexcept {
    enum Result { success, nullArgument, tooLarge, outputTooSmall, outOfMemory, failed, unknownError = 255 };
    constexpr std::size_t limit = std::size_t(1) << 31;
    if (n >= limit || dim >= limit) return tooLarge;
    if (n > 0 && (!points || dim == 0)) return nullArgument;
    if (n <= 1) return success;
    if (!output) return nullArgument;
    if (capacity < 4 * n - 4) return outputTooSmall;
    try {
        linkCentroids(points, n, dim, output);
        return success;
    } catch (const std::bad_alloc&) {
        return outOfMemory;
    } catch (const std::length_error&) {
        return outOfMemory;
    } catch (const std::exception&) {
        return failed;
    } catch (...) {
        return unknownError;
    }
}

} // namespace vantor
