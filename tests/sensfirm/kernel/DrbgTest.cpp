#include "sensfirm/kernel/MVK_drbg.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes fromHex(const std::string& text) {
  Bytes bytes;
  for (std::size_t i = 0; i < text.size(); i += 2)
    bytes.push_back(static_cast<std::uint8_t>(std::stoi(text.substr(i, 2), nullptr, 16)));
  return bytes;
}

std::string toHex(MVK_bytes bytes) {
  std::string text;
  for (const std::uint8_t byte : bytes)
    for (const int digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
  return text;
}

TEST(DigestTest, Sha256) {
  struct {
    std::string text;
    const char* hash;
  } const cases[] = {
      {"", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
      {"abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
      {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
       "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
  };
  for (const auto& row : cases) {
    MVK_hasher hasher(MVK_sha256);
    hasher.add({reinterpret_cast<const std::uint8_t*>(row.text.data()), row.text.size()});
    EXPECT_EQ(toHex(hasher.finish()), row.hash);
  }
}

// From the vectors that NIST publishes for HMAC_DRBG with SHA-256, without prediction resistance. They want the second
// 128 bytes.
TEST(DrbgTest, PublishedVectors) {
  struct {
    const char *entropy, *nonce, *reseed, *result;
  } const cases[] = {
      {"ca851911349384bffe89de1cbdc46e6831e44d34a4fb935ee285dd14b71a7488", "659ba96c601dc69fc902940805ec0ca8", "",
       "e528e9abf2dece54d47c7e75e5fe302149f817ea9fb4bee6f4199697d04d5b89"
       "d54fbb978a15b5c443c9ec21036d2460b6f73ebad0dc2aba6e624abf07745bc1"
       "07694bb7547bb0995f70de25d6b29e2d3011bb19d27676c07162c8b5ccde0668"
       "961df86803482cb37ed6d5c0bb8d50cf1f50d476aa0458bdaba806f48be9dcb8"},
      {"06032cd5eed33f39265f49ecb142c511da9aff2af71203bffaf34a9ca5bd9c0d", "0e66f71edc43e42a45ad3c6fc6cdc4df",
       "01920a4e669ed3a85ae8a33b35a74ad7fb2a6bb4cf395ce00334a9c9a5a5d552",
       "76fc79fe9b50beccc991a11b5635783a83536add03c157fb30645e611c2898bb"
       "2b1bc215000209208cd506cb28da2a51bdb03826aaf2bd2335d576d519160842"
       "e7158ad0949d1a9ec3e66ea1b1a064b005de914eac2e9d4f2d72a8616a802254"
       "22918250ff66a41bd2f864a6a38cc5b6499dc43f7f2bd09e1e0f8f5885935124"},
  };
  for (const auto& row : cases) {
    MVK_drbg generator;
    ASSERT_EQ(generator.instantiate(MVK_sha256, fromHex(row.entropy), fromHex(row.nonce), {}), 0);
    if (*row.reseed) {
      ASSERT_EQ(generator.reseed(fromHex(row.reseed), {}), 0);
    }
    std::uint8_t out[128];
    for (int i = 0; i < 2; ++i) ASSERT_EQ(generator.generate(out), 0);
    EXPECT_EQ(toHex(out), row.result);
  }
}

TEST(DrbgTest, RefusesLengthsOutsideTheStandard) {
  MVK_drbg generator;
  EXPECT_EQ(generator.instantiate(MVK_sha256, Bytes(15), {}, {}), MVK_drbg::kBadLength);
  EXPECT_EQ(generator.instantiate(MVK_sha256, Bytes(32), Bytes(65537), {}), MVK_drbg::kBadLength);
  ASSERT_EQ(generator.instantiate(MVK_sha256, Bytes(16), {}, {}), 0);
  Bytes out(65537);
  EXPECT_EQ(generator.generate(out), MVK_drbg::kBadLength);
  EXPECT_EQ(generator.reseed(Bytes(15), {}), MVK_drbg::kBadLength);
}

}  // namespace
