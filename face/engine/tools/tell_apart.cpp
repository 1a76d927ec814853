// Measures how well features tell people apart: what FR_SAME_PERSON_LIKENESS was chosen with.
//
//     tell-apart MODELS-FOLDER PICTURE|FOLDER...
//
// A folder holds pictures of one person, each with that face alone or as its largest. Every face of
// the other pictures is taken for somebody else: give no person twice. Spoilt copies of each face
// tell what a worse camera does, but nothing of another day.
//
// So many pairs reach FR_SAME_PERSON_LIKENESS:
//
//     sample                                              the same person    different people
//     5 people on about 10 days each (dlib's examples)    265 of 265         0 of 1166
//     29 scientists, photographed twice                   28 of 28           8 of 1568
//     51 others, chosen for nothing but this              -                  0 of 1275
//
// The pictures are those of Debian's source package dlib, of visp-images-data, and for the last row
// of xemacs21-support, opencv-doc, cimg-doc and dlib. 0 of 1275 tells that it is fewer than one in
// 425, with 95 % certainty. Most of these people are men between 20 and 70 of European descent:
// nothing here tells how children, relatives or other groups fare. facematch.h says what is known.

#include "face/detect/placing/tools/disturbed_copies.h"
#include "face/engine/face_engine.h"
#include "face/engine/facematch.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <opencv2/imgcodecs.hpp>

namespace fs = std::filesystem;

namespace
{

struct Face
{
    size_t person;
    cv::Mat feature;
};

struct Likenesses
{
    std::vector<double> others, same, copies;
};

class Sample
{
public:
    explicit Sample(const std::string &models) : m_engine(FaceEngine::Load(models + "/"))
    {
        CV_Assert(m_engine);
    }

    void AddPicture(const std::string &path, bool isOfOnePerson)
    {
        const cv::Mat picture = cv::imread(path);
        if (picture.empty())
            return;
        for (const cv::Rect &face : m_engine->FindFaces(picture)) {
            if (std::max(face.width, face.height) < kSmallestReliableFace)
                break;
            m_faces.push_back({people, Feature(picture, face)});
            for (const DisturbedCopy &copy : DisturbedCopies(picture, face))
                m_result.copies.push_back(
                    m_faces.back().feature.dot(Feature(copy.picture, copy.face)));
            if (isOfOnePerson)
                return;
            ++people;
        }
    }

    void AddPerson(const std::string &folder)
    {
        for (const fs::directory_entry &picture : fs::directory_iterator(folder))
            AddPicture(picture.path(), true);
        ++people;
    }

    const Likenesses &Compare()
    {
        for (size_t i = 0; i < m_faces.size(); ++i)
            for (size_t k = 0; k < i; ++k)
                (m_faces[i].person == m_faces[k].person ? m_result.same : m_result.others)
                    .push_back(m_faces[i].feature.dot(m_faces[k].feature));
        return m_result;
    }

    size_t people = 0;

private:
    cv::Mat Feature(const cv::Mat &picture, const cv::Rect &face)
    {
        cv::Mat feature(1, int(m_engine->FeatureSize()), CV_32F);
        m_engine->MakeFeature(picture, face, feature.ptr<float>());
        return feature;
    }

    std::unique_ptr<FaceEngine> m_engine;
    std::vector<Face> m_faces;
    Likenesses m_result;
};

void Print(const char *kind, const std::vector<double> &likenesses, double least)
{
    const auto passing = std::count_if(likenesses.begin(), likenesses.end(),
                                       [=](double likeness) { return likeness >= least; });
    std::printf("   %s %ld of %zu", kind, long(passing), likenesses.size());
}

} // namespace

int main(int argc, char **argv)
{
    if (argc < 3) {
        std::fprintf(stderr, "tell-apart MODELS-FOLDER PICTURE|FOLDER...\n");
        return 2;
    }
    Sample sample(argv[1]);
    for (int i = 2; i < argc; ++i)
        fs::is_directory(argv[i]) ? sample.AddPerson(argv[i]) : sample.AddPicture(argv[i], false);
    const Likenesses &likenesses = sample.Compare();
    std::printf("%zu people. So many pairs reach a likeness:\n", sample.people);
    for (const double least : {0.5, 0.55, double(FR_SAME_PERSON_LIKENESS), 0.65, 0.7}) {
        std::printf("%.3f", least);
        Print("different people", likenesses.others, least);
        Print("the same person", likenesses.same, least);
        Print("spoilt copies", likenesses.copies, least);
        std::printf("\n");
    }
    return 0;
}
