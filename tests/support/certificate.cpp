/*
 * Creates a P-256 key and a certificate signed with that same key, then writes both as PEM files
 * into the folder that the object owns. The OpenSSL objects live only during the constructor;
 * afterwards the two files are what remains.
 */
#include "support/certificate.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <cstdio>
#include <memory>
#include <stdexcept>

namespace {

// Turns a failed result into an exception, which leaves no half-made Certificate behind.
void Require(bool done) {
  if (!done) throw std::runtime_error("The certificate cannot be made");
}

// The matching OpenSSL free function is passed with each object, so it also runs when Require
// throws.
template <class T>
using Owner = std::unique_ptr<T, void (*)(T*)>;

// X509_add_ext stores a copy at the end of the list (-1), so the extension made here is still
// freed here.
void AddExtension(X509* certificate, int kind, const std::string& value) {
  const Owner<X509_EXTENSION> extension(X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str()),
                                        X509_EXTENSION_free);
  Require(extension && X509_add_ext(certificate, extension.get(), -1));
}

template <class Write>
void WriteFile(const std::string& path, Write write) {
  // If the file does not open, the null pointer ends the check below before write is called.
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "w"), std::fclose);
  Require(file && write(file.get()));
}

}  // namespace

Certificate::Certificate(const Content& content) {
  const Owner<EVP_PKEY> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
  const Owner<X509> certificate(X509_new(), X509_free);
  // Offsets count from now: the default begin of -1 hour arrives as -3600 seconds and lies in the
  // past.
  const auto set = [&](ASN1_TIME* time, std::chrono::seconds fromNow) {
    Require(X509_gmtime_adj(time, fromNow.count()) != nullptr);
  };
  X509_set_version(certificate.get(), X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 1);
  set(X509_getm_notBefore(certificate.get()), content.begin);
  set(X509_getm_notAfter(certificate.get()), content.end);
  // This name belongs to the certificate and must not be freed. Using it as issuer too makes the
  // certificate self-issued.
  X509_NAME* const name = X509_get_subject_name(certificate.get());
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("A test"), -1,
                             -1, 0);
  X509_set_issuer_name(certificate.get(), name);
  X509_set_pubkey(certificate.get(), key.get());
  AddExtension(certificate.get(), NID_basic_constraints, "critical,CA:TRUE");
  AddExtension(certificate.get(), NID_subject_alt_name, content.names);
  // The signature covers the fields set above, so signing has to come after them. The result is
  // the signature's length, 0 on failure.
  Require(X509_sign(certificate.get(), key.get(), EVP_sha256()) != 0);
  WriteFile(File(), [&](std::FILE* file) { return PEM_write_X509(file, certificate.get()); });
  WriteFile(Key(), [&](std::FILE* file) {
    return PEM_write_PrivateKey(file, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
  });
}
