#include "Platform/Compute/Matrix.h"

#include <Eigen/Core>

namespace platform {
namespace {

using EigenMatrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

Eigen::Map<const EigenMatrix> view(const Matrix<double>& matrix) {
    return {matrix.values().data(), Eigen::Index(matrix.rows()), Eigen::Index(matrix.columns())};
}

Eigen::Map<EigenMatrix> view(Matrix<double>& matrix) {
    return {matrix.values().data(), Eigen::Index(matrix.rows()), Eigen::Index(matrix.columns())};
}

} // namespace

Matrix<double> multiplyByTransposed(const Matrix<double>& a, const Matrix<double>& b) {
    if (a.columns() != b.columns())
        throw std::invalid_argument("the sizes of the matrices to multiply don't match");
    Matrix<double> product(a.rows(), b.rows());
    view(product).noalias() = view(a) * view(b).transpose();
    return product;
}

Matrix<double> multiplyTransposedBy(const Matrix<double>& a, const Matrix<double>& b) {
    if (a.rows() != b.rows())
        throw std::invalid_argument("the sizes of the matrices to multiply don't match");
    Matrix<double> product(a.columns(), b.columns());
    view(product).noalias() = view(a).transpose() * view(b);
    return product;
}

} // namespace platform
