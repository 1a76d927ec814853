#pragma once

#include "didu/legacy/skf/skf.h"

// The functions that the natives call, in one table: on Linux they are those of the library that
// the natives are in, on Windows those of ZNSKFInterface.dll, which has to have them all.

#define SKF_PROVIDER_FUNCTIONS(X)                                                                  \
    X(EnumDev)                                                                                     \
    X(ConnectDev)                                                                                  \
    X(EnumApplication)                                                                             \
    X(OpenApplication)                                                                             \
    X(DeleteApplication)                                                                           \
    X(EnumContainer)                                                                               \
    X(OpenContainer)                                                                               \
    X(GetContainerType)                                                                            \
    X(VerifyPIN)                                                                                   \
    X(ECCSignData)                                                                                 \
    X(ExportPublicKey)                                                                             \
    X(ExtECCVerify)                                                                                \
    X(ExtECCEncrypt)                                                                               \
    X(ECCDecrypt)                                                                                  \
    X(DigestInit)                                                                                  \
    X(Digest)                                                                                      \
    X(CloseContainer)                                                                              \
    X(CloseApplication)                                                                            \
    X(DisConnectDev)                                                                               \
    X(CloseHandle)                                                                                 \
    X(CancelWaitForDevEvent)                                                                       \
    X(WaitForDevEvent)                                                                             \
    X(Transmit)                                                                                    \
    X(GetDevInfo)                                                                                  \
    X(GenRandom)                                                                                   \
    X(SetSymmKey)                                                                                  \
    X(Encrypt)                                                                                     \
    X(EncryptUpdate)                                                                               \
    X(EncryptFinal)                                                                                \
    X(DecryptInit)                                                                                 \
    X(Decrypt)                                                                                     \
    X(DecryptUpdate)                                                                               \
    X(DecryptFinal)                                                                                \
    X(DevAuth)                                                                                     \
    X(ChangePIN)                                                                                   \
    X(ClearSecureState)                                                                            \
    X(CreateApplication)                                                                           \
    X(CreateContainer)                                                                             \
    X(DeleteContainer)                                                                             \
    X(DigestUpdate)                                                                                \
    X(ECCExportSessionKey)                                                                         \
    X(ExtECCSign)                                                                                  \
    X(GenECCKeyPair)                                                                               \
    X(GenerateAgreementDataAndKeyWithECC)                                                          \
    X(DigestFinal)                                                                                 \
    X(GenerateAgreementDataWithECC)                                                                \
    X(GenRSAKeyPair)                                                                               \
    X(ImportECCKeyPair)                                                                            \
    X(RSASignData)                                                                                 \
    X(RSAVerify)                                                                                   \
    X(UnblockPIN)                                                                                  \
    X(EncryptInit)                                                                                 \
    X(ImportCertificate)                                                                           \
    X(ExportCertificate)                                                                           \
    X(GenExtRSAKey)                                                                                \
    X(ImportExtRSAKeyPair)                                                                         \
    X(ImportExtECCKeyPair)                                                                         \
    X(RSADecrypt)                                                                                  \
    X(GetSecureState)                                                                              \
    X(SetLabel)                                                                                    \
    X(LockDev)                                                                                     \
    X(UnlockDev)                                                                                   \
    X(ChangeDevAuthKey)                                                                            \
    X(GetPINInfo)                                                                                  \
    X(ImportRSAKeyPair)                                                                            \
    X(RSAExportSessionKey)                                                                         \
    X(ExtRSAPubKeyOperation)                                                                       \
    X(ExtRSAPriKeyOperation)                                                                       \
    X(ECCVerify)                                                                                   \
    X(ExtECCDecrypt)                                                                               \
    X(GenerateKeyWithECC)                                                                          \
    X(ImportSessionKey)                                                                            \
    X(MacInit)                                                                                     \
    X(Mac)                                                                                         \
    X(MacUpdate)                                                                                   \
    X(MacFinal)                                                                                    \
    X(CreateFile)                                                                                  \
    X(DeleteFile)                                                                                  \
    X(GetFileInfo)                                                                                 \
    X(EnumFiles)                                                                                   \
    X(WriteFile)                                                                                   \
    X(ReadFile)                                                                                    \
    X(GetDevState)

// Part of the standard, but not of this library; nobody calls it.
extern "C" ULONG SKF_GetSecureState(HAPPLICATION hApplication, ULONG *pulState);

struct SkfProvider
{
#define SKF_PROVIDER_MEMBER(name) decltype(&::SKF_##name) SKF_##name = nullptr;
    SKF_PROVIDER_FUNCTIONS(SKF_PROVIDER_MEMBER)
#undef SKF_PROVIDER_MEMBER
};

const SkfProvider *FindProvider(); // null when it isn't there, or lacks a function

void WriteBridgeLog(const char *text, long code); // on Windows only
