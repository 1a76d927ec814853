#include "face/cnn/net_records.h"

#include <gtest/gtest.h>

// The trained networks on a made-up picture. The values are those of the published graphs; 16 bits
// a number leave small differences.
TEST(TrainedModelsTest, SayWhatThePublishedNetworksSay)
{
    struct
    {
        const char *file;
        const char *name;
        std::vector<std::vector<float>> outputs;
    } const networks[] = {
        {"model_detect.bin",
         "pnet",
         {{0.00729f, 0.10889f, 0.19589f, 0.05160f}, {0.99546f, 0.00454f}}},
        {"model_detect.bin",
         "rnet",
         {{0.09244f, 0.19398f, -0.10899f, -0.35230f}, {0.64423f, 0.35577f}}},
        {"model_detect.bin",
         "onet",
         {{0.03330f, 0.07496f, -0.20449f, -0.25513f}, {0.99995f, 0.00005f}}},
        {"model_points5.bin", "points5", {{0.20266f, 0.58310f, 0.30973f, 0.31741f}}},
        {"model_feature192.bin", "feature192", {{-0.15658f, 0.78022f, 0.30183f, -0.05564f}}},
    };
    std::unique_ptr<std::FILE, int (*)(std::FILE *)> file(nullptr, std::fclose);
    std::string open;
    for (const auto &network : networks) {
        if (open != network.file)
            file.reset(std::fopen((FACE_MODELS "/" + std::string(network.file)).c_str(), "rb"));
        open = network.file;
        NetRecords records;
        ASSERT_TRUE(records.Read(file.get()));
        const auto net = records.Build();
        ASSERT_TRUE(net);
        EXPECT_EQ(net->name(), network.name);
        Blob<float> &input = *net->input_blobs()[0];
        const int size = input.width();
        for (int i = 0; i < input.count(); ++i) {
            const int x = i % size, y = i / size % size, channel = i / size / size;
            const float value = static_cast<float>((7 * x + 13 * y + 31 * channel + x * y) % 256);
            input.mutable_cpu_data()[i] = size == 112 ? value : (value - 127.5f) / 128;
        }
        net->ForwardExtract();
        ASSERT_EQ(net->output_blobs().size(), network.outputs.size());
        for (size_t i = 0; i < network.outputs.size(); ++i)
            for (size_t k = 0; k < network.outputs[i].size(); ++k)
                EXPECT_NEAR(net->output_blobs()[i]->cpu_data()[k], network.outputs[i][k], 0.005)
                    << network.name;
    }
}
