#pragma once

#include "face/cnn/layer.h"
#include "face/cnn/layers/layer_macros.h"

// A long short-term memory over T time steps of N sequences. A second bottom marks for
// each step and sequence whether it goes on (not 0) or begins anew; only with it the state of one
// pass is carried into the next. The four gates are input, forget, output and candidate, H units
// each.
template <typename Dtype>
class LstmLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Lstm")
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;
    virtual bool IsRecurrent() const { return true; }

private:
    // One sequence at one step. previousCell is read only when it goes on.
    void Advance(const Dtype *gateInput, bool goesOn, const Dtype *previousCell, Dtype *gateValue,
                 Dtype *cell, Dtype *hidden) const;

    int I_ = 0, H_ = 0, T_ = 0, N_ = 0;
    Dtype spare_float_ = 0;
    Blob<Dtype> top_; // shares its values with top[0]
    Blob<Dtype> cell_state_;
    Blob<Dtype> gate_input_;
    Blob<Dtype> gate_value_;
    Blob<Dtype> initial_cell_, initial_hidden_;
    Blob<Dtype> final_cell_, final_hidden_;
    Blob<Dtype> recurrent_input_;
};
