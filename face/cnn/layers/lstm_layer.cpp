#include "face/cnn/layers/lstm_layer.h"

#include "face/cnn/checks.h"
#include "face/cnn/kernels.h"

#include <algorithm>
#include <cmath>

namespace
{

double Sigmoid(double x)
{
    return 1 / (1 + std::exp(-x));
}

template <typename Dtype>
void Copy(const Dtype *from, Blob<Dtype> &to)
{
    std::copy_n(from, to.count(), to.mutable_cpu_data());
}

} // namespace

template <typename Dtype>
void LstmLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &top)
{
    if (!this->Require(!bottom.empty() && !top.empty(), "bottom.size() >= 1") ||
        !this->Require(this->layer_param_.lstmModel.num_output > 0, "num_output > 0"))
        return;
    spare_float_ = this->layer_param_.lstmModel.spare_float;
    H_ = this->layer_param_.lstmModel.num_output;
    I_ = bottom[0]->count(2);
    const int gates = static_cast<int>(std::min<int64_t>(int64_t(4) * H_, INT32_MAX));
    this->MakeBlobs({{gates, I_}, {gates, H_}, {gates}});
}

template <typename Dtype>
void LstmLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    T_ = bottom[0]->shape(0);
    N_ = bottom[0]->shape(1);
    this->Require(T_ > 0 && N_ > 0, "bottom[0]->count() > 0");
    this->Require(bottom[0]->num_axes() >= 2 && bottom[0]->count(2) == I_,
                  "bottom[0]->count(2) == I_",
                  "Input size incompatible with inner product parameters.");
    if (this->failed() || !this->ShapeTop(*top[0], {T_, N_, H_}))
        return;
    for (Blob<Dtype> *blob : {&initial_cell_, &initial_hidden_, &final_cell_, &final_hidden_})
        this->ShapeTop(*blob, {N_, H_});
    this->ShapeTop(recurrent_input_, {N_, 4, H_});
    this->ShapeTop(gate_input_, {T_, N_, 4, H_});
    this->ShapeTop(gate_value_, {T_, N_, 4, H_});
    this->ShapeTop(cell_state_, {T_, N_, H_});
    this->ShapeTop(top_, {T_, N_, H_});
    top_.ShareData(*top[0]);
}

template <typename Dtype>
void LstmLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const bool marked = bottom.size() > 1;
    const Dtype *const marks = marked ? bottom[1]->cpu_data() : nullptr;
    const int marksOfAStep = marked ? bottom[1]->count(1) : 0;
    if (!this->Require(top[0]->cpu_data() == top_.cpu_data(),
                       "top[0]->cpu_data() == top_.cpu_data()") ||
        !this->HasValues(0, {4, H_, I_}) || !this->HasValues(1, {4, H_, H_}) ||
        !this->HasValues(2, {4, H_}))
        return;
    if (marked) {
        Check(bottom[1]->num() == bottom[1]->count(), "bottom[1]->num() == bottom[1]->count()");
        if (!this->Require(int64_t(T_ - 1) * marksOfAStep + N_ <= bottom[1]->count(),
                           "bottom[1]->count() >= T_ * N_"))
            return;
        Copy(final_cell_.cpu_data(), initial_cell_);
        Copy(final_hidden_.cpu_data(), initial_hidden_);
    } else {
        std::fill_n(initial_cell_.mutable_cpu_data(), initial_cell_.count(), Dtype(0));
        std::fill_n(initial_hidden_.mutable_cpu_data(), initial_hidden_.count(), Dtype(0));
    }

    const Kernels<Dtype> &kernels = BestKernels<Dtype>();
    const int gates = 4 * H_;
    const Dtype *const bias = this->blobs_[2]->cpu_data();
    Dtype *const gateInput = gate_input_.mutable_cpu_data();
    kernels.rowsTimesRows(T_ * N_, gates, I_, bottom[0]->cpu_data(), this->blobs_[0]->cpu_data(),
                          gateInput);
    for (int i = 0; i < gate_input_.count(); ++i)
        gateInput[i] += bias[i % gates];

    const Dtype *previousHidden = initial_hidden_.cpu_data();
    const Dtype *previousCell = initial_cell_.cpu_data();
    for (int t = 0; t < T_; ++t) {
        Dtype *const recurrent = recurrent_input_.mutable_cpu_data();
        kernels.rowsTimesRows(N_, gates, H_, previousHidden, this->blobs_[1]->cpu_data(),
                              recurrent);
        Dtype *const cell = cell_state_.mutable_cpu_data() + t * N_ * H_;
        Dtype *const hidden = top_.mutable_cpu_data() + t * N_ * H_;
        for (int n = 0; n < N_; ++n) {
            const bool goesOn = marked ? marks[t * marksOfAStep + n] != 0 : t > 0;
            Dtype *const input = gateInput + (t * N_ + n) * gates;
            if (goesOn)
                std::transform(input, input + gates, recurrent + n * gates, input,
                               std::plus<Dtype>());
            Advance(input, goesOn, previousCell + n * H_,
                    gate_value_.mutable_cpu_data() + (t * N_ + n) * gates, cell + n * H_,
                    hidden + n * H_);
        }
        previousHidden = hidden;
        previousCell = cell;
    }
    Copy(previousCell, final_cell_);
    Copy(previousHidden, final_hidden_);
}

template <typename Dtype>
void LstmLayer<Dtype>::Advance(const Dtype *gateInput, bool goesOn, const Dtype *previousCell,
                               Dtype *gateValue, Dtype *cell, Dtype *hidden) const
{
    for (int d = 0; d < H_; ++d) {
        const Dtype input = gateValue[d] = static_cast<Dtype>(Sigmoid(gateInput[d]));
        const Dtype forget = gateValue[H_ + d] =
            goesOn ? static_cast<Dtype>(Sigmoid(static_cast<double>(gateInput[H_ + d]) + 1)) : 0;
        const Dtype output = gateValue[2 * H_ + d] =
            static_cast<Dtype>(Sigmoid(gateInput[2 * H_ + d]));
        const Dtype candidate = gateValue[3 * H_ + d] = std::tanh(gateInput[3 * H_ + d]);
        cell[d] = forget * previousCell[d] + input * candidate;
        hidden[d] = output * std::tanh(cell[d]);
    }
}

BOTH(LstmLayer)
