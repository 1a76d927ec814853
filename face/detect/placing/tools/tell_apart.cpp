// Measures how well features tell people apart.
//
//     tell-apart MODELS-FOLDER LEAST-SIDE PICTURE...
//
// The faces of one picture are taken for different people, and so are those of different pictures:
// give no person twice. A person's other pictures are disturbed copies of the first, which says
// nothing of another day, haircut or camera. The threshold is chosen on one half of the faces,
// where one pair of different people in 500 passes, and tried on the other half.

#include "face/cnn/embedder/yv_extractor.h"
#include "face/detect/placing/face_placing.h"
#include "face/detect/placing/tools/disturbed_copies.h"
#include "face/detect/triscan/yv_face_det_dl.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <opencv2/imgcodecs.hpp>
#include <string>

namespace
{

struct Person
{
    std::string source;
    cv::Mat feature;
    std::vector<std::pair<std::string, cv::Mat>> copies;
};

class Measurer
{
public:
    explicit Measurer(const std::string &models)
        : m_eyes(EyeFinder::Load(models + "/model_points5.bin")),
          m_extractor(YvExtractorInit((models + "/model_feature192.bin").c_str(), 0))
    {
        CV_Assert(YvFaceDetDLCreate((models + "/model_detect.bin").c_str(), m_detector) == 0);
        CV_Assert(m_eyes && m_extractor);
    }
    ~Measurer()
    {
        YvFaceDetDLRelease(m_detector);
        YvExtractorRelease(&m_extractor);
    }

    void Collect(const std::string &path, int leastSide, std::vector<Person> &people)
    {
        cv::Mat picture = cv::imread(path);
        std::vector<cv::Rect> faces;
        if (picture.empty() ||
            YvFaceDetDL(m_detector, faces, picture, 0.709f,
                        std::max(20, std::min(picture.cols, picture.rows) / 24), 0, 0, 0, 0) != 0)
            return;
        for (const cv::Rect &face : faces) {
            if (std::max(face.width, face.height) < leastSide)
                continue;
            Person person{path, Feature(picture, face), {}};
            for (const DisturbedCopy &copy : DisturbedCopies(picture, face))
                person.copies.emplace_back(copy.how, Feature(copy.picture, copy.face));
            people.push_back(person);
        }
    }

private:
    cv::Mat Feature(const cv::Mat &picture, const cv::Rect &face)
    {
        const cv::Mat placed = PlaceFace(picture, m_eyes->Find(picture, face));
        cv::Mat feature(1, YvExtractorGetDim(m_extractor), CV_32F);
        CV_Assert(YvExtractFeature(m_extractor, placed.data, placed.cols, placed.rows, 3,
                                   feature.ptr<float>()) == 0);
        return feature / cv::norm(feature);
    }

    std::unique_ptr<EyeFinder> m_eyes;
    void *m_extractor;
    void *m_detector = nullptr;
};

// Sorted distances of all pairs. The same portrait is sometimes there twice.
std::vector<double> BetweenPeople(const std::vector<const Person *> &people)
{
    std::vector<double> distances;
    for (size_t i = 0; i < people.size(); ++i)
        for (size_t k = 0; k < i; ++k) {
            const double distance = cv::norm(people[i]->feature, people[k]->feature);
            if (distance > 0.03)
                distances.push_back(distance);
        }
    std::sort(distances.begin(), distances.end());
    return distances;
}

void Report(const std::vector<const Person *> &people, double threshold)
{
    const std::vector<double> apart = BetweenPeople(people);
    const long wrong = std::lower_bound(apart.begin(), apart.end(), threshold) - apart.begin();
    std::map<std::string, std::pair<int, int>> known; // those that pass, and all
    for (const Person *person : people)
        for (const auto &[how, feature] : person->copies)
            for (const std::string &kind : {how, std::string("all")}) {
                known[kind].first += cv::norm(person->feature, feature) < threshold;
                ++known[kind].second;
            }
    std::printf("  threshold %.3f: %ld of %zu pairs of different people pass; copies that pass:",
                threshold, wrong, apart.size());
    for (const auto &[kind, counts] : known)
        std::printf(" %s %.1f %%", kind.c_str(), 100.0 * counts.first / counts.second);
    std::printf("\n");
}

} // namespace

int main(int argc, char **argv)
{
    if (argc < 4) {
        std::fprintf(stderr, "tell-apart MODELS-FOLDER LEAST-SIDE PICTURE...\n");
        return 2;
    }
    Measurer measurer(argv[1]);
    std::vector<Person> people;
    for (int i = 3; i < argc; ++i)
        measurer.Collect(argv[i], std::atoi(argv[2]), people);

    std::vector<const Person *> halves[2];
    for (size_t i = 0; i < people.size(); ++i)
        halves[i % 2].push_back(&people[i]);
    std::printf("%zu faces from %s pixels\n", people.size(), argv[2]);
    for (int chosen = 0; chosen < 2; ++chosen) {
        const std::vector<double> apart = BetweenPeople(halves[chosen]);
        if (!apart.empty())
            Report(halves[1 - chosen], apart[apart.size() / 500]);
    }
    std::vector<const Person *> all = halves[0];
    all.insert(all.end(), halves[1].begin(), halves[1].end());
    Report(all, kSamePerson);
    return 0;
}
