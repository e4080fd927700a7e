#include "GrpStdout.h"

std::shared_ptr<GrpStdout> GrpStdout::Join(std::uint32_t in_un32LinkType,
                                           const std::atomic<std::uint32_t>* in_pfQuit)
{
    static std::weak_ptr<GrpStdout> spStream;

    std::shared_ptr<GrpStdout> pStream = spStream.lock();
    if (!pStream) {
        CKPCAFFileParams fileParams;
        fileParams.mpfQuit = in_pfQuit;
        pStream = std::make_shared<GrpStdout>(in_un32LinkType, fileParams);
        if (DuzFailed(pStream->mFile.Open(":STDOUT:", "wb")))
            return nullptr;
        spStream = pStream;
    }
    return pStream->mun32LinkType == in_un32LinkType ? pStream : nullptr;
}
