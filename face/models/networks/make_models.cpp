// Makes the model files of the face side from the trained numbers.
//
//     make-face-models NUMBERS-FOLDER OUTPUT-FOLDER

#include "face/cnn/network_record.h"
#include "face/models/networks/trained_numbers.h"

#include <cstdio>
#include <memory>
#include <stdexcept>
#include <string>

namespace
{

using Values = NetworkRecord::Values;
using Kernel = NetworkRecord::Kernel;

// A published value k of output o lies at [o][row][column][input]; ours at [o][input][row][column].
struct Place
{
    int row, column, input;
};

template <typename Function>
Values Rearrange(const Values &published, int outputs, int size, int inputs, Function placeOf)
{
    Values ours;
    for (int o = 0; o < outputs; ++o)
        for (int input = 0; input < inputs; ++input)
            for (int row = 0; row < size; ++row)
                for (int column = 0; column < size; ++column) {
                    const Place place = placeOf(Place{row, column, input});
                    ours.push_back(
                        published[((o * size + place.row) * size + place.column) * inputs +
                                  place.input]);
                }
    return ours;
}

// The detector's networks have learned from pictures with rows and columns exchanged.
Place Exchanged(Place place)
{
    return {place.column, place.row, place.input};
}

// A grey pixel of value 0 as the published networks see it: (0 - 127.5) / 128.
constexpr float kBlack = -0.99609375f;

// One stage of the detector. Layers follow each other as blobs x1, x2, ...; the heads stand on the
// last of them.
class DetectorStage
{
public:
    DetectorStage(const std::string &name, const std::string &numbers, const std::string &folder,
                  int size)
        : m_numbers(folder, numbers), m_net(name, {1, 3, size, size}), m_isFirstStage(size == 12)
    {
    }

    void Convolution(int outputs, int size)
    {
        const int inputs = m_channels;
        const bool takesPicture = m_count == 0;
        Values weights = m_numbers.Take(outputs * size * size * inputs);
        weights = Rearrange(weights, outputs, size, inputs, [=](Place place) {
            // Published for red, green, blue; pictures come as blue, green, red.
            return Exchanged(
                {place.row, place.column, takesPicture ? 2 - place.input : place.input});
        });
        Values bias = m_numbers.Take(outputs);
        if (takesPicture && !m_isFirstStage)
            ShiftLaterChannels(weights, size, bias);
        const std::string bottom = Next();
        m_net.Convolution(bottom, m_last, {outputs, inputs, size}, weights, bias);
        m_net.Rectifier(m_last, m_numbers.Take(outputs));
        m_channels = outputs;
    }

    void Pooling(int size)
    {
        const std::string bottom = m_last;
        m_last += "_pooled";
        m_net.MaximumPooling(bottom, m_last, size, 2);
    }

    // The first product takes planes of side x side, the others a row of values.
    void Product(int outputs, int side)
    {
        const Values weights = m_numbers.Take(outputs * side * side * m_channels);
        const Values bias = m_numbers.Take(outputs);
        const std::string bottom = Next();
        m_net.Product(bottom, m_last, outputs,
                      Rearrange(weights, outputs, side, m_channels, Exchanged), bias);
        m_net.Rectifier(m_last, m_numbers.Take(outputs));
        m_channels = outputs;
        m_isFlat = true;
    }

    void FaceHeads()
    {
        m_net.Split(m_last, {"for_box", "for_score"});
        Head("for_score", "score", 2, 1);
        Head("for_box", "box", 4, -1); // corrections are subtracted
        m_net.Softmax("score", "face");
    }

    void PointsHead()
    {
        m_numbers.Take((2 + 4) * (m_channels + 1)); // score and box
        Head(m_last, "points", 10, 1);
    }

    void Write(std::FILE *file) { m_net.Write(file); }

private:
    // Counts on to the next blob and returns the name of the one before.
    std::string Next()
    {
        const std::string bottom = m_last;
        m_last = "x" + std::to_string(++m_count);
        return bottom;
    }

    // The later stages are given green and red without their shift by 127.5; the bias makes up for
    // it.
    void ShiftLaterChannels(const Values &weights, int size, Values &bias) const
    {
        const int cells = size * size;
        for (size_t o = 0; o < bias.size(); ++o)
            for (int i = cells; i < 3 * cells; ++i)
                bias[o] += kBlack * weights[o * 3 * cells + i];
    }

    void Head(const std::string &bottom, const std::string &top, int outputs, float sign)
    {
        Values weights = m_numbers.Take(outputs * m_channels), bias = m_numbers.Take(outputs);
        for (float &value : weights)
            value *= sign;
        for (float &value : bias)
            value *= sign;
        if (m_isFlat)
            m_net.Product(bottom, top, outputs, weights, bias);
        else
            m_net.Convolution(bottom, top, {outputs, m_channels, 1}, weights, bias);
    }

    TrainedNumbers m_numbers;
    NetworkRecord m_net;
    const bool m_isFirstStage;
    std::string m_last = "data";
    int m_count = 0;
    int m_channels = 3;
    bool m_isFlat = false;
};

DetectorStage FirstStage(const std::string &folder)
{
    DetectorStage stage("pnet", "pnet", folder, 12);
    stage.Convolution(10, 3);
    stage.Pooling(2);
    stage.Convolution(16, 3);
    stage.Convolution(32, 3);
    stage.FaceHeads();
    return stage;
}

DetectorStage SecondStage(const std::string &folder)
{
    DetectorStage stage("rnet", "rnet", folder, 24);
    stage.Convolution(28, 3);
    stage.Pooling(3);
    stage.Convolution(48, 3);
    stage.Pooling(3);
    stage.Convolution(64, 2);
    stage.Product(128, 3);
    stage.FaceHeads();
    return stage;
}

// The third stage up to its heads, which find faces or the points of a face.
DetectorStage ThirdStage(const std::string &name, const std::string &folder)
{
    DetectorStage stage(name, "onet", folder, 48);
    stage.Convolution(32, 3);
    stage.Pooling(3);
    stage.Convolution(64, 3);
    stage.Pooling(3);
    stage.Convolution(64, 3);
    stage.Pooling(2);
    stage.Convolution(128, 2);
    stage.Product(256, 3);
    return stage;
}

// The network that makes features: blocks that widen, filter each channel and narrow again.
class FeatureNetwork
{
public:
    explicit FeatureNetwork(const std::string &folder)
        : m_numbers(folder, "mobilefacenet"), m_net("feature192", {1, 3, 112, 112})
    {
        // Its first layer brings blue, green, red from 0 to 255 into the published form. A bias
        // further on would be wrong at the border.
        m_net.Convolution("data", m_last, {3, 3, 1},
                          {0, 0, 1 / 128.f, 0, 1 / 128.f, 0, 1 / 128.f, 0, 0},
                          {kBlack, kBlack, kBlack});
        Convolution(64, 3, 2);
        Rectifier();
        ByChannel(3, 1, 1);
        Rectifier();
        Convolution(64, 1, 1);
        Block(128, 64, 2);
        Blocks(4, 128, 64);
        Block(256, 128, 2);
        Blocks(6, 256, 128);
        Block(512, 128, 2);
        Blocks(2, 256, 128);
        Convolution(512, 1, 1);
        Rectifier();
        ByChannel(7, 1, 0);
        Convolution(512, 1, 1);
        Convolution(192, 1, 1);
        if (!m_numbers.AllTaken())
            throw std::runtime_error("numbers are left over");
    }

    void Write(std::FILE *file) { m_net.Write(file); }

private:
    void Block(int wide, int outputs, int stride)
    {
        Convolution(wide, 1, 1);
        Rectifier();
        ByChannel(3, stride, 1);
        Rectifier();
        Convolution(outputs, 1, 1);
    }

    // Blocks whose input is added to their output.
    void Blocks(int count, int wide, int outputs)
    {
        for (int i = 0; i < count; ++i) {
            const std::string input = m_last, kept = input + "_kept", used = input + "_used";
            m_net.Split(input, {kept, used});
            m_last = used;
            Block(wide, outputs, 1);
            const std::string result = m_last;
            m_last += "_sum";
            m_net.Sum({kept, result}, m_last);
        }
    }

    void Convolution(int outputs, int size, int stride)
    {
        const int inputs = m_channels;
        Values weights = m_numbers.Take(outputs * size * size * inputs);
        weights = Rearrange(weights, outputs, size, inputs, [](Place place) { return place; });
        Add({outputs, inputs, size, stride, size / 2}, weights);
    }

    void ByChannel(int size, int stride, int pad)
    {
        // Published as [row][column][channel], as if it were one output.
        const Values weights = m_numbers.Take(size * size * m_channels);
        Add({m_channels, 1, size, stride, pad, m_channels},
            Rearrange(weights, 1, size, m_channels, [](Place place) { return place; }));
    }

    void Add(Kernel kernel, Values weights)
    {
        // With stride 2 the published windows begin at pixel 0, ours at -1: one more row and column
        // of zeros bring them together.
        if (kernel.stride == 2) {
            const int size = kernel.size++;
            Values larger;
            for (size_t i = 0; i < weights.size(); ++i) {
                if (i % (size * size) == 0)
                    larger.insert(larger.end(), size + 1, 0.0f);
                if (i % size == 0)
                    larger.push_back(0);
                larger.push_back(weights[i]);
            }
            weights = larger;
        }
        const std::string bottom = m_last;
        m_last = "x" + std::to_string(++m_count);
        m_net.Convolution(bottom, m_last, kernel, weights, m_numbers.Take(kernel.outputs));
        m_channels = kernel.outputs;
    }

    void Rectifier()
    {
        Values slopes = m_numbers.Take(m_channels);
        for (float &slope : slopes)
            slope *= 2; // the published graph halves the sum that it belongs to
        m_net.Rectifier(m_last, slopes);
    }

    TrainedNumbers m_numbers;
    NetworkRecord m_net;
    std::string m_last = "x0";
    int m_count = 0;
    int m_channels = 3;
};

template <typename... Networks>
void WriteFile(const std::string &path, Networks &&...networks)
{
    const std::unique_ptr<std::FILE, int (*)(std::FILE *)> file(std::fopen(path.c_str(), "wb"),
                                                                std::fclose);
    if (!file)
        throw std::runtime_error("can't create " + path);
    (networks.Write(file.get()), ...);
}

DetectorStage WithFaceHeads(DetectorStage stage)
{
    stage.FaceHeads();
    return stage;
}

DetectorStage WithPointsHead(DetectorStage stage)
{
    stage.PointsHead();
    return stage;
}

} // namespace

int main(int argc, char **argv)
{
    if (argc != 3) {
        std::fprintf(stderr, "make-face-models NUMBERS-FOLDER OUTPUT-FOLDER\n");
        return 2;
    }
    try {
        const std::string numbers = argv[1], output = argv[2];
        WriteFile(output + "/model_detect.bin", FirstStage(numbers), SecondStage(numbers),
                  WithFaceHeads(ThirdStage("onet", numbers)));
        WriteFile(output + "/model_points5.bin", WithPointsHead(ThirdStage("points5", numbers)));
        WriteFile(output + "/model_feature192.bin", FeatureNetwork(numbers));
    } catch (const std::exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
