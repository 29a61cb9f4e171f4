// A signed text holds these bytes, in the form that compression.cpp gives them: the length of the
// signature (8 bytes, the lowest first), the signature, and JSON text.
#include "kernel/codecs/signedtext.h"

#include "kernel/containers/dictionary_files.h"
#include "zub/atom.h"
#include "zub/compression.h"
#include "zub/dictobj.h"
#include "zub/object.h"
#include "zub/signedtext.h"
#include "zub/sysmem.h"

#include <juce_cryptography/juce_cryptography.h>
#include <openssl/crypto.h>

#include <cstring>
#include <ctime>
#include <string>

void syscrypto_init() {
    srand((unsigned)time(nullptr));
    OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
    OPENSSL_init_crypto(OPENSSL_INIT_ADD_ALL_CIPHERS | OPENSSL_INIT_ADD_ALL_DIGESTS, nullptr);
}

// The extra cleared byte ends the copy, so it can be read as a C string.
static char* copy_bytes(const void* bytes, size_t length) {
    auto* const copy = (char*)sysmem_newptrclear(length + 1);
    if (copy)
        memcpy(copy, bytes, length);
    return copy;
}

static std::string digest(const void* bytes, size_t length) {
    return juce::MD5(bytes, length).toHexString().toStdString();
}

// On success `*text` is a new block with 32 hex digits, which the caller frees. Empty input is
// refused.
long md5_hash(const void* bytes, long length, char** text) {
    if (!bytes || !text || length <= 0)
        return KERR_GENERIC;
    const std::string made = digest(bytes, (size_t)length);
    *text = copy_bytes(made.data(), made.size());
    return *text ? 0 : KERR_GENERIC;
}

// Empty when the key can't be applied.
static juce::MemoryBlock apply(const char* key, const void* bytes, size_t length) {
    // The modulus is the hex number after the comma. Without a comma it stays 0 and the test below
    // refuses the key.
    const char* const comma = strchr(key, ',');
    juce::BigInteger modulus;
    if (comma)
        modulus.parseString(juce::String(comma + 1), 16);
    if (modulus <= juce::BigInteger(1)) // which never comes to an end
        return {};
    const juce::RSAKey parsed{juce::String(key)};
    juce::BigInteger value;
    // The first byte is the lowest of the number, so zero bytes at the end are lost when it is
    // turned back into bytes. A digest in hex has none.
    value.loadFromMemoryBlock(juce::MemoryBlock(bytes, length));
    if (!parsed.isValid() || value.isZero() || !parsed.applyToValue(value))
        return {};
    return value.toMemoryBlock();
}

// Once the arguments are accepted, a failure leaves null and 0 in the results. An empty input
// fails too, because its value is zero.
long rsakey_apply(const char* key, const void* bytes, long length, char** result,
                  long* resultlength) {
    if (!key || !bytes || !result || !resultlength || length < 0)
        return KERR_GENERIC;
    const juce::MemoryBlock made = apply(key, bytes, (size_t)length);
    *result = made.getSize() ? copy_bytes(made.getData(), made.getSize()) : nullptr;
    *resultlength = *result ? (long)made.getSize() : 0;
    return *result ? 0 : KERR_GENERIC;
}

long jcrypto_dictionarytosignedtext(const char* key, _dictionary* d, sysmem_handle text) {
    sysmem_handle json = nullptr;
    if (!key || !d || !text || dictionary_serializeblob(d, &json))
        return KERR_GENERIC;
    const size_t length = strlen(*json);
    // What gets signed is the hex digest of the JSON text, not the text itself. `verify` applies
    // the other half of the key pair to get the digest back and compares it with its own.
    const std::string sum = digest(*json, length);
    const juce::MemoryBlock signature = apply(key, sum.data(), sum.size());
    const uint64_t size = signature.getSize(); // little-endian, as everything here
    std::string block((const char*)&size, sizeof size);
    block.append((const char*)signature.getData(), size);
    block.append(*json, length);
    sysmem_freehandle(json);
    // An empty signature means that the key failed. This is reported only here, after the JSON
    // handle is freed.
    return size ? compression_compressjson(block.data(), (long)block.size(), text)
                : (long)KERR_GENERIC;
}

// A signature that doesn't match is no error: the result is 0 and `*d` keeps its old value, so the
// code alone doesn't tell whether a dictionary was read.
static long verify(const char* key, std::string_view block, _dictionary** d) {
    uint64_t size;
    if (block.size() < sizeof size)
        return KERR_GENERIC;
    memcpy(&size, block.data(), sizeof size);
    block.remove_prefix(sizeof size);
    // The prefix is already gone, so the size is compared with what is left and no addition can
    // overflow.
    if (size > block.size())
        return KERR_GENERIC;
    // A signature is no longer than its key: working on one that is would only take time.
    if (size > strlen(key))
        return 0;
    const juce::MemoryBlock sum = apply(key, block.data(), size);
    if (!sum.getSize())
        return KERR_GENERIC;
    // The copy adds the final zero that the JSON reader needs, since a view has none.
    const std::string json(block.substr(size));
    if (json.empty())
        return KERR_GENERIC;
    const std::string wanted = digest(json.data(), json.size());
    if (wanted != std::string_view((const char*)sum.getData(), sum.getSize()))
        return 0;
    char message[256];
    _dictionary* read = nullptr;
    const long code = dictobj_dictionaryfromstring(&read, json.c_str(), 1, message);
    if (read)
        *d = read;
    return code;
}

long jcrypto_signedtexttodictionary(const char* key, const char* text, long length,
                                    _dictionary** d) {
    // The handle is made only when the arguments are there, so the one test below covers both a
    // null argument and a lack of memory.
    sysmem_handle const block = key && text && d ? sysmem_newhandle(0) : nullptr;
    if (!block)
        return KERR_GENERIC;
    long code = compression_decompressjson(text, length, block);
    if (!code) {
        const uint64_t size = sysmem_handlesize(block);
        code = verify(key, {*block, size ? size - 1 : 0}, d); // without the final zero
    }
    sysmem_freehandle(block);
    return code;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
