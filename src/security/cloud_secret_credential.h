#pragma once

#include <memory>

#include "security/username_password_credential.h"

// The name of a secret in the cloud, with its content.
class AWSSecretCredential : public IDAndSecureFieldCredential {};

class AWSStringSecretCredential : public AWSSecretCredential {
public:
    int32_t getType() const override { return 11; }
};

class AWSBinarySecretCredential : public AWSSecretCredential {
public:
    int32_t getType() const override { return 12; }
};

// The user in a secret of the form {"username": …, "password": …}, or with the keys
// "awsSeamlessDomainUsername" and "awsSeamlessDomainPassword", which come first. Throws
// std::runtime_error when keys are missing, else an error of the JSON library, whose text holds
// nothing of the secret.
std::shared_ptr<UsernamePasswordCredential> decodeSecretJson(
    const AWSStringSecretCredential& credential);
